#pragma once
#include "Engine/Frame/Frame.h"

// Asks the player to confirm an action on a protected item, such as customising it, and then closes. Create parameter:
// a MarpRemovalRecord.
intptr_t MarpConfirmRemovalProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct MarpRemovalRecord {
    u32 item;
    u32 kind;                                       // selects the question: 0 before customising, or 2 to 6
};
struct MarpItemTarget { u32 first = 0, second = 0; };       // the bag and the slot to which the item should be moved
// The window only stores the agent and the target. Its owner reads them when the player has confirmed.
enum : u32 {
    MARP_GET_ITEM = 64, MARP_GET_AGENT = 65,        // return the item and the agent who should equip it
    MARP_GET_TARGET = 66,                           // b: MarpItemTarget
    MARP_SET_AGENT = 67,                            // a: the agent
    MARP_SET_TARGET = 68,                           // a: MarpItemTarget
};
enum : u32 { MARP_NOTIFY_CONFIRMED = 6, MARP_NOTIFY_DECLINED = 7 };     // a: the item
