#pragma once
#include "Engine/Frame/Frame.h"

// The items that one side of a trade offers, with a line that lists their names. The owner sets the items, and is
// notified when the player wants to add or remove one.
intptr_t GmTradeCartProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 { TRADE_CART_READ_ONLY = 0x400 };        // style
enum : u32 {
    TRADE_CART_SET = 64,                            // a: std::vector<TradeEntry>
    TRADE_CART_LOCK = 68,                           // a: whether the player can't change it at the moment
};
enum : u32 {
    TRADE_CART_NOTIFY_ADD = 6,                      // a: TradeEntry
    TRADE_CART_NOTIFY_REMOVE = 7,                   // a: the item; also sent if it is no longer carried
};
