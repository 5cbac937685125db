#pragma once
#include "Engine/Frame/Frame.h"

// The windows of the inventory, for the game view.

// Equipment, the five bags and the one of them that is open.
intptr_t InvProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 {
    INV_ALL_BAGS_OPENED = 64, INV_ALL_BAGS_CLOSED = 65,
    INV_SHOW_BAG = 66, INV_TOGGLE_BAG = 67,         // a: bag index
};
enum : u32 {
    INV_NOTIFY_BAG_OPENED = 6,                      // a: bag index
    INV_NOTIFY_CLOSE_ALL_BAGS = 7,
    INV_NOTIFY_ARE_ALL_BAGS_OPEN = 8,               // to be answered with the result
    INV_NOTIFY_TOGGLE_WEAPON_SETS = 9,
    INV_NOTIFY_OPEN_PVP_ITEMS = 10,
};
constexpr u32 INV_KEY_BAGS = 4;                     // bags with a key

// One bag. Create parameter: its index.
intptr_t InvBagProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t InvAggregateProc(const FrameMsg& msg, FrameArg a, FrameArg b);     // the first four together
intptr_t InvEquipSetProc(const FrameMsg& msg, FrameArg a, FrameArg b);      // which weapon sets are used
intptr_t InvAuxiliaryProc(const FrameMsg& msg, FrameArg a, FrameArg b);     // items that wait for the player
// The account's storage. Create parameter: the ServiceMsg of UI_MSG_SERVICE_STORAGE.
intptr_t InvAccountProc(const FrameMsg& msg, FrameArg a, FrameArg b);

intptr_t InvSalvageProc(const FrameMsg& msg, FrameArg a, FrameArg b);
struct InvSalvageRecord { u32 offered; u32 components[3]; u32 target, kit; };

intptr_t InvUpgradeProc(const FrameMsg& msg, FrameArg a, FrameArg b);
struct InvUpgradeRecord { u32 target, grade, result, component; };
