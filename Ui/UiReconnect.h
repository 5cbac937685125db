#pragma once
#include "Engine/Frame/Frame.h"

// Asks whether to return to the game after the connection was lost. Create parameter: UiReconnectQuestion. The parent
// has to destroy this frame when the player has answered.
intptr_t UiReconnectProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct UiReconnectQuestion {
    bool hasCountdown;                            // "Yes" is disabled for three seconds
    const char16_t* text;                         // encoded string
};
enum : u32 { UI_RECONNECT_NOTIFY_YES = 6, UI_RECONNECT_NOTIFY_NO = 7 };
