#pragma once
#include "Engine/Frame/Frame.h"

// The store, which fills the screen. Create it with FRAME_STYLE_VIEW. Create parameter: StoreOpening. The parent
// destroys it when it gets STORE_NOTIFY_CLOSED.
intptr_t StoreRootProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct StoreOpening {
    u32  source = 0;                              // where the player has opened it; sent to the server
    u32  offers = 0;                              // promotions, as bits from the auth server
    bool showsPromotion = false;                  // starts with the page of the promotion
    bool offersPriced = false;                    // lists all entries that have a price; the game itself lists none
};
constexpr u32 STORE_NOTIFY_CLOSED = 6;
