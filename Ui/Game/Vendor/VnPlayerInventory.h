#pragma once
#include "Engine/Frame/Frame.h"

// The player's own items for a vendor's page, bag by bag, one of them selected. Create parameter: a VnInventorySetUp.
// It tells of its first rows and its first selection while it is being made.
intptr_t VnPlayerInventoryProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct VnInventorySetUp {
    FrameProc entry;                                // of a row: a VnItemProc or one that derives from it
    bool showsEquipment = false;                    // at first
    bool (*lists)(u32 item, u32 parameter) = nullptr;       // null: all
    u32  parameter = 0;
};
enum : u32 {
    VN_INVENTORY_GET_ROW = 64,                      // a: item; answers its frame, 0: none
    VN_INVENTORY_DESELECT = 66,
};
enum : u32 {
    VN_INVENTORY_NOTIFY_DOUBLE_CLICK = 6,           // a: item
    VN_INVENTORY_NOTIFY_ROW_ADDED = 7,              // a: item, b: its frame, which is hidden when it isn't listed
    VN_INVENTORY_NOTIFY_SELECTED = 8,               // a: item, 0: none
};
