#pragma once
#include "Engine/Frame/Frame.h"

// The store, over the whole screen and with FRAME_STYLE_VIEW. Create parameter: StoreOpening. The owner destroys it
// when it is closed.
intptr_t StoreRootProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct StoreOpening {
    u32  source = 0;                              // told to the server
    u32  offers = 0;                              // the auth server's bits of what is promoted
    bool showsPromotion = false;                  // begins on that page
    bool offersPriced = false;                    // lists what has a price; the game itself has nothing listed
};
constexpr u32 STORE_NOTIFY_CLOSED = 6;
