#pragma once
#include "Engine/Frame/Frame.h"

// Asks before something is done to a protected item, and goes. Create parameter: a MarpRemovalRecord.
intptr_t MarpConfirmRemovalProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct MarpRemovalRecord {
    u32 item;
    u32 kind;                                       // of question: 0 before customising, and 2 to 6
};
struct MarpPair { u32 first = 0, second = 0; };
enum : u32 {                                        // it keeps a word and a pair for its owner
    MARP_GET_ITEM = 64, MARP_GET_WORD = 65,         // answer
    MARP_GET_PAIR = 66,                             // b: MarpPair
    MARP_SET_WORD = 67,                             // a: the word
    MARP_SET_PAIR = 68,                             // a: MarpPair
};
enum : u32 { MARP_NOTIFY_CONFIRMED = 6, MARP_NOTIFY_DECLINED = 7 };     // a: the item
