#pragma once
#include "Engine/Frame/Frame.h"

// The trade with another player. Create parameter: the TradeBegunMsg. It goes by itself when the trade is over.
intptr_t GmTradeProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {
    TRADE_WINDOW_AGREE = 64,                        // to the partner's request, when it still asks
    TRADE_WINDOW_IS_OPEN = 65,                      // answers whether it is past that
    TRADE_WINDOW_GET_PARTNER = 66,                  // answers the player's number
};
enum : u32 { TRADE_WINDOW_NOTIFY_OVER = 6, TRADE_WINDOW_NOTIFY_AGREED = 7 };
