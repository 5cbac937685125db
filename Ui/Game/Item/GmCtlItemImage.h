#pragma once
#include "Engine/Frame/Frame.h"

// Shows an item on a cell background, with a tooltip. Create parameter: an ItemImageCreateRecord, or none. Everything
// is scaled to the frame's height: a cell that is 64 high is 52 wide.
intptr_t GmCtlItemImageProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum ItemImageFlag : u32 {
    ITEM_IMAGE_ON_BACKDROP = 0x1, ITEM_IMAGE_BARE = 0x2,    // both: no cell background
    ITEM_IMAGE_GREY = 0x4,
    ITEM_IMAGE_GHOST = 0x8,                         // half transparent and without a tooltip, for dragging
    ITEM_IMAGE_COUNT = 0x20,                        // shows the quantity if it is more than 1
    ITEM_IMAGE_IN_USE = 0x40, ITEM_IMAGE_PROTECTED = 0x80,  // icons in the corner; the second has priority
    ITEM_IMAGE_TIP_LEFT = 0x100,
    ITEM_IMAGE_LOCKED = 0x200,                      // shows a lock in place of the item
    ITEM_IMAGE_NO_TIP = 0x400,
    ITEM_IMAGE_TARGET = 0x800,                      // highlighted, because an item can be dropped here
    ITEM_IMAGE_LIFTED = 0x1000,                     // the item is being dragged, or is offered in a trade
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
constexpr s32 ITEM_IMAGE_ACTUAL_COUNT = -1;         // for ITEM_IMAGE_SET_COUNT: the item's quantity
enum : u32 {
    ITEM_IMAGE_GET_ITEM = 64,                       // returns the item
    ITEM_IMAGE_GET_COUNT = 65,                      // returns the count
    ITEM_IMAGE_SET_COUNT = 66,                      // a: s32; visible when the frame is next redrawn
    ITEM_IMAGE_SET_FLAGS = 67,                      // a: ItemImageFlag
    ITEM_IMAGE_SET_KEY = 68,                        // a: the key whose label is shown, 0: none
    ITEM_IMAGE_SET = 69,                            // a: ItemImageSetRecord
    ITEM_IMAGE_SET_SIZE = 70,                       // a: FrameSize, the desired size
};
constexpr FrameSize ITEM_CELL_SIZE = {52, 64}, ITEM_SLOT_SIZE = {39, 48};

inline void ItemImageSetItem(HFrame image, u32 item) {
    const ItemImageSetRecord record = {0, item};
    FrameSendMessage(image, ITEM_IMAGE_SET, &record);
}
