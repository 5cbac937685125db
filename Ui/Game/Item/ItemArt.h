#pragma once
#include "Base/rtl/Types.h"

// The images and sounds of the item windows, by their ids in the archive.
enum ItemArtFile : u32 {
    ITEM_FILE_CURSOR_REFUSED = 8957,                // pointer images, 32 x 32, like the next nine
    ITEM_FILE_CURSOR_ACCEPTED = 9075,
    ITEM_FILE_CURSOR_DYE = 9079,
    ITEM_FILE_CURSOR_USE = 9085,
    ITEM_FILE_CURSOR_NO = 89820,
    ITEM_FILE_CURSOR_TOOL = 111825,
    ITEM_FILE_CURSOR_TURN = 122693,
    ITEM_FILE_CURSOR_GRAB = 134684,
    ITEM_FILE_CURSOR_LENS = 152353,
    ITEM_FILE_CURSOR_SALVAGE_PARTS = 265534,

    ITEM_FILE_DIGITS = 107278,                      // 128 x 64, cells of 20 x 20: 0 to 9, unused, the "in use" icon
    ITEM_FILE_CELLS = 108152,                       // 128 x 128, cells of 52 x 64: plain, unused, lifted, grey
    ITEM_FILE_CELL_FRAMES = 108154,                 // the same size, borders: plain, target, ghost, grey
    ITEM_FILE_LOCKED = 197730,                      // 64 x 64, shown in place of an item's icon
    ITEM_FILE_DOWNLOADING = 257172,                 // 64 x 64, of which 56 x 56 are used
    ITEM_FILE_PROTECTED = 337391,                   // 32 x 32
    ITEM_FILE_SWATCH = 175123,                      // 128 x 32: border, unused, highlighted border, the colour
    ITEM_FILE_COINS = 122674,                       // 64 x 32: platinum, gold

    ITEM_FILE_TRASH = 122676,                       // 32 x 32
    ITEM_FILE_BAG_FRAME = 134698,                   // 32 x 32, drawn in nine parts
    ITEM_FILE_EQUIPMENT_OWN = 134757, ITEM_FILE_EQUIPMENT_HERO = 229440,      // behind the doll
    ITEM_FILE_MATERIALS = 143027,                   // 128 x 128, cells of 16 x 16
    ITEM_FILE_MATERIAL_BACKGROUND = 199313,         // 16 x 16
    ITEM_FILE_SLOTS_1 = 157726, ITEM_FILE_SLOTS_0 = 157728,     // by sex; see InvSlotImage
    ITEM_FILE_VISIBILITY = 157730,                  // 128 x 64, cells of 24 x 24: four states, closed and open
    ITEM_FILE_VISIBILITY_BUTTON = 157732,           // 64 x 32: closed, open
    ITEM_FILE_STORAGE_TABS = 277149,                // 256 x 256, cells of 32 x 32
    ITEM_FILE_SALVAGE_ICONS = 175137,               // 256 x 256, cells of 64 x 64

    ITEM_FILE_GLOW_RAYS = 122669, ITEM_FILE_GLOW_CLOUDS = 122670,
    ITEM_FILE_TILE_FRAME = 144524, ITEM_FILE_TILE_SELECTED = 257163,    // 32 x 32, drawn in nine parts

    ITEM_FILE_ELEMENT_ICONS = 111776,               // 128 x 64, cells of 21 x 21: five, normal and pressed
    ITEM_FILE_BAG_BUTTONS = 116978,                 // 256 x 128, cells of 32 x 32: five, in four states each
    ITEM_FILE_BAG_BUTTON_HIGHLIGHTED = 134700,      // 32 x 32
    ITEM_FILE_SKILL_POINT = 329774,
};
enum ItemSoundFile : u32 {
    ITEM_SOUND_EQUIP = 91608, ITEM_SOUND_TAKE_KIT = 91621, ITEM_SOUND_USE_KIT = 91622, ITEM_SOUND_UNEQUIP = 91625,
    ITEM_SOUND_DYE = 91632, ITEM_SOUND_TAKE_DYE = 91633, ITEM_SOUND_TRADE_CANCELLED = 134907,
    ITEM_SOUND_TRADE_COMPLETED = 134909, ITEM_SOUND_UPGRADE = 144762, ITEM_SOUND_CHOOSE = 175330,
};
