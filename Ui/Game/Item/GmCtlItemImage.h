#pragma once
#include "Engine/Frame/Frame.h"

// The picture of an item on its cell, with its tooltip. Create parameter: an ItemImageCreateRecord, or none. A cell is
// 52 wide for 64 high, and is drawn by the frame's height.
intptr_t GmCtlItemImageProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum ItemImageFlag : u32 {
    ITEM_IMAGE_ON_PICTURE = 0x1, ITEM_IMAGE_BARE = 0x2,     // either: no background
    ITEM_IMAGE_GREY = 0x4,
    ITEM_IMAGE_GHOST = 0x8,                         // half transparent and without a tooltip: it is being dragged
    ITEM_IMAGE_COUNT = 0x20,
    ITEM_IMAGE_IN_USE = 0x40, ITEM_IMAGE_PROTECTED = 0x80,  // marks in the corner; the second wins
    ITEM_IMAGE_TIP_LEFT = 0x100,
    ITEM_IMAGE_LOCKED = 0x200,                      // a lock instead of the icon
    ITEM_IMAGE_NO_TIP = 0x400,
    ITEM_IMAGE_TARGET = 0x800,                      // of a drop
    ITEM_IMAGE_LIFTED = 0x1000,                     // its item is being dragged, or is offered
};
enum ItemImageSource : u32 { ITEM_IMAGE_OF_ITEM, ITEM_IMAGE_OF_PVP_ITEM, ITEM_IMAGE_OF_PVP_UPGRADE };
struct ItemImageSetRecord {
    u32 variant = 0;                                // the dye of a PvP item
    u32 item = 0;
    u32 source = ITEM_IMAGE_OF_ITEM;
};
struct ItemImageCreateRecord {
    u32 flags = 0;
    u32 variant = 0;
    u32 item = 0;
    u32 source = ITEM_IMAGE_OF_ITEM;
};
constexpr s32 ITEM_IMAGE_OWN_COUNT = -1;
enum : u32 {
    ITEM_IMAGE_GET_ITEM = 64,                       // answers
    ITEM_IMAGE_GET_COUNT = 65,                      // answers
    ITEM_IMAGE_SET_COUNT = 66,                      // a: s32; shows with the next drawing
    ITEM_IMAGE_SET_FLAGS = 67,                      // a: ItemImageFlag
    ITEM_IMAGE_SET_KEY = 68,                        // a: the key index for its label, 0: none
    ITEM_IMAGE_SET = 69,                            // a: ItemImageSetRecord
    ITEM_IMAGE_SET_SIZE = 70,                       // a: FrameSize, that it asks for
};
constexpr FrameSize ITEM_CELL_SIZE = {52, 64}, ITEM_SLOT_SIZE = {39, 48};

inline void ItemImageSetItem(HFrame image, u32 item) {
    const ItemImageSetRecord record = {0, item};
    FrameSendMessage(image, ITEM_IMAGE_SET, &record);
}
