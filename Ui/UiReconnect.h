#pragma once
#include "Engine/Frame/Frame.h"

// Asks whether to go back to the game that the connection was lost to. Create parameter: UiReconnectQuestion. The owner
// destroys it after the answer.
intptr_t UiReconnectProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct UiReconnectQuestion {
    bool hasCountdown;                            // "Yes" waits three seconds
    const char16_t* text;                         // coded
};
enum : u32 { UI_RECONNECT_NOTIFY_YES = 6, UI_RECONNECT_NOTIFY_NO = 7 };
