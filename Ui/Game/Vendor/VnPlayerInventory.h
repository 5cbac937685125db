#pragma once
#include "Engine/Frame/Frame.h"

// The player's items, bag by bag, for a vendor's page. One of them can be selected. Create parameter: VnInventorySetUp.
// The notifications about the first rows and the first selection are already sent while the frame is being created.
intptr_t VnPlayerInventoryProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct VnInventorySetUp {
    FrameProc entry;                                // of the rows: a VnItemProc or one that derives from it
    bool showsEquipment = false;                    // initially
    bool (*isListed)(u32 item, u32 parameter) = nullptr;    // null: all items are listed
    u32  parameter = 0;
};
enum : u32 {
    VN_INVENTORY_GET_ROW = 64,                      // a: item; returns its row, 0: none
    VN_INVENTORY_DESELECT = 66,
};
enum : u32 {
    VN_INVENTORY_NOTIFY_DOUBLE_CLICK = 6,           // a: item
    VN_INVENTORY_NOTIFY_ROW_ADDED = 7,              // a: item, b: its row, which is hidden if the item isn't listed
    VN_INVENTORY_NOTIFY_SELECTED = 8,               // a: item, 0: none
};
