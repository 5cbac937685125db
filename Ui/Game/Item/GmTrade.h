#pragma once
#include "Engine/Frame/Frame.h"

// The window for trading with another player. Create parameter: the TradeBegunMsg. It closes automatically when the
// trade is over.
intptr_t GmTradeProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {
    TRADE_WINDOW_AGREE = 64,                        // accepts the partner's request, if not yet done
    TRADE_WINDOW_IS_OPEN = 65,                      // returns false until the request is accepted
    TRADE_WINDOW_GET_PARTNER = 66,                  // returns the player's number
};
enum : u32 { TRADE_WINDOW_NOTIFY_OVER = 6, TRADE_WINDOW_NOTIFY_AGREED = 7 };
