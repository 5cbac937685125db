#pragma once
#include "Engine/Frame/Frame.h"

// The windows of the inventory. The game view creates them.

// The equipment, the five bags, and the contents of the open bag.
intptr_t InvProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 {
    INV_ALL_BAGS_OPENED = 64, INV_ALL_BAGS_CLOSED = 65,     // concerns the window with all bags
    INV_SHOW_BAG = 66, INV_TOGGLE_BAG = 67,         // a: bag index
};
enum : u32 {
    INV_NOTIFY_BAG_OPENED = 6,                      // a: bag index
    INV_NOTIFY_CLOSE_ALL_BAGS = 7,
    INV_NOTIFY_ARE_ALL_BAGS_OPEN = 8,               // the parent's handler returns the answer
    INV_NOTIFY_TOGGLE_WEAPON_SETS = 9,
    INV_NOTIFY_OPEN_PVP_ITEMS = 10,
};
constexpr u32 INV_HOTKEY_BAG_COUNT = 4;             // the first bags have hotkeys

// The contents of a bag. Create parameter: the bag index.
intptr_t InvBagProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t InvAggregateProc(const FrameMsg& msg, FrameArg a, FrameArg b);     // the first four bags together
intptr_t InvEquipSetProc(const FrameMsg& msg, FrameArg a, FrameArg b);      // selects the weapon sets to show
intptr_t InvAuxiliaryProc(const FrameMsg& msg, FrameArg a, FrameArg b);     // items that the player hasn't accepted yet
// The account's storage. Create parameter: the ServiceMsg of UI_MSG_SERVICE_STORAGE.
intptr_t InvAccountProc(const FrameMsg& msg, FrameArg a, FrameArg b);

intptr_t InvSalvageProc(const FrameMsg& msg, FrameArg a, FrameArg b);
struct InvSalvageRecord {
    u32 offered;                                    // the server's working copy of `target`
    u32 components[3];                              // the parts that can be removed from the item, 0: none
    u32 target, kit;                                // the player's item, and the kit that is used on it
};

intptr_t InvUpgradeProc(const FrameMsg& msg, FrameArg a, FrameArg b);
struct InvUpgradeRecord { u32 target, grade, result, component; };
