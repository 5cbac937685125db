#pragma once
#include "Engine/Frame/Frame.h"

// The items of one side of a trade, with a line that names them. It shows what its owner gives it, and tells what the
// player wants to put in or take out.
intptr_t GmTradeCartProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 { TRADE_CART_READ_ONLY = 0x400 };        // style
enum : u32 {
    TRADE_CART_SET = 64,                            // a: std::vector<TradeEntry>
    TRADE_CART_LOCK = 68,                           // a: whether the player can't change it for now
};
enum : u32 {
    TRADE_CART_NOTIFY_ADD = 6,                      // a: TradeEntry
    TRADE_CART_NOTIFY_REMOVE = 7,                   // a: the item; also when it has left its bag
};
