#pragma once
#include "Engine/Frame/Frame.h"

// Money is stored as a single amount of gold. The windows show it as platinum and gold.

constexpr u32 GOLD_MAX_CARRIED = 100'000, GOLD_MAX_STORED = 1'000'000;
u32 GmGoldMaxDeposit();
u32 GmGoldMaxWithdraw();

// Shows an amount of gold.
intptr_t GmGoldProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 {                                        // style
    GOLD_LEFT = 0x400,                              // aligned to the left
    GOLD_ALWAYS_PLATINUM = 0x800,
    GOLD_NO_DRAG = 0x1000,                          // the coins can't be dragged
    GOLD_CARRIED = 0x2000, GOLD_STORED = 0x4000,    // shows the player's gold, which can be dragged from the coins
    GOLD_PRICE = 0x8000,                            // red if the player carries less than the amount
    GOLD_PRICE_WITH_STORED = 0x10000,               // the same, but the stored gold counts as well
    GOLD_ONE_NUMBER = 0x20000,                      // only gold, without platinum
};
enum : u32 { GOLD_SET = 64 };                       // a: the amount
enum : u32 { GOLD_NOTIFY_DRAGGED = 6 };             // a: FrameDragMsg of FRAME_MSG_DRAG_END

// An edit box for an amount of gold between a minimum and a limit, which are 0 at first. With one of the styles, the
// limit follows the player's gold.
intptr_t GmGoldEditProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 { GOLD_EDIT_DEPOSIT = 0x400, GOLD_EDIT_WITHDRAW = 0x800, GOLD_EDIT_CARRIED = 0x1000 };   // style: the limit
enum : u32 {
    GOLD_EDIT_FOLLOW = 64,                          // a: whether the limit follows the player's gold
    GOLD_EDIT_GET = 65, GOLD_EDIT_GET_LIMIT = 66,   // return the amount and the limit
    GOLD_EDIT_SET = 67, GOLD_EDIT_SET_TO_LIMIT = 68, GOLD_EDIT_SET_LIMIT = 69, GOLD_EDIT_SET_MINIMUM = 70,
};
enum : u32 {
    GOLD_EDIT_NOTIFY_CHANGED = 6,                   // a: the amount
    GOLD_EDIT_NOTIFY_LIMIT = 7,                     // a: the new limit
    GOLD_EDIT_NOTIFY_IMPOSSIBLE = 8,                // the limit is now below the minimum
};

// Asks the player for an amount of gold, then closes. Style: the limit, as for GmGoldEditProc; by default the carried
// gold. The caller has to add UiCtlDlgProc to the new frame, which makes it look like a window.
intptr_t GmGoldSplitProc(const FrameMsg& msg, FrameArg a, FrameArg b);
struct GoldSplitRecord { const char16_t *prompt, *ok; };
enum : u32 { GOLD_SPLIT_NOTIFY_CHOSEN = 6 };        // a: the amount
