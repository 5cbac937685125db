#pragma once
#include "Engine/Frame/Frame.h"

// Money is one amount of gold, shown as platinum and gold.

constexpr u32 GOLD_MAX_CARRIED = 100'000, GOLD_MAX_STORED = 1'000'000;
u32 GmGoldMaxDeposit();
u32 GmGoldMaxWithdraw();

// Shows an amount.
intptr_t GmGoldProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 {                                        // style
    GOLD_LEFT = 0x400,
    GOLD_ALWAYS_PLATINUM = 0x800,
    GOLD_NO_DRAG = 0x1000,
    GOLD_CARRIED = 0x2000, GOLD_STORED = 0x4000,    // follows the player's, which can be dragged out of the coins
    GOLD_PRICE = 0x8000,                            // red while the player carries less
    GOLD_PRICE_WITH_STORED = 0x10000,               // or has less
    GOLD_ONE_NUMBER = 0x20000,
};
enum : u32 { GOLD_SET = 64 };                       // a: the amount
enum : u32 { GOLD_NOTIFY_DRAGGED = 6 };             // a: the FrameDragMsg of its end

// An amount to type in. Both its limits are 0 at first.
intptr_t GmGoldEditProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 { GOLD_EDIT_DEPOSIT = 0x400, GOLD_EDIT_WITHDRAW = 0x800, GOLD_EDIT_CARRIED = 0x1000 };   // style: the limit
enum : u32 {
    GOLD_EDIT_FOLLOW = 64,                          // a: whether the limit follows the player's gold
    GOLD_EDIT_GET = 65, GOLD_EDIT_GET_LIMIT = 66,   // answer
    GOLD_EDIT_SET = 67, GOLD_EDIT_SET_TO_LIMIT = 68, GOLD_EDIT_SET_LIMIT = 69, GOLD_EDIT_SET_MINIMUM = 70,
};
enum : u32 {
    GOLD_EDIT_NOTIFY_CHANGED = 6,                   // a: the amount
    GOLD_EDIT_NOTIFY_LIMIT = 7,                     // a: the new one
    GOLD_EDIT_NOTIFY_IMPOSSIBLE = 8,                // the limit has fallen below the minimum
};

// Asks for an amount, and goes. Style: as the edit's, by default the carried gold. Its owner adds UiCtlDlgProc.
intptr_t GmGoldSplitProc(const FrameMsg& msg, FrameArg a, FrameArg b);
struct GoldSplitRecord { const char16_t *prompt, *ok; };
enum : u32 { GOLD_SPLIT_NOTIFY_CHOSEN = 6 };        // a: the amount
