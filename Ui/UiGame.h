#pragma once
#include "Engine/Frame/Frame.h"

// The frame "Game": the screens of a run, from the login into the world and back.
intptr_t UiGameProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// Told by the mission client and by windows.
enum : u32 {
    UI_EVENT_RESUME = 0x1000008C,
    UI_EVENT_SHOW_TEXT = 0x100000A7,              // a: coded text, for a box with "OK"
    UI_EVENT_LEFT_GAME = 0x1000010D,              // a: u32, why
    UI_EVENT_JOURNEY_ENDED = 0x1000010F,          // a: UiJourneyResult
    UI_EVENT_ASK_RETRY = 0x1000013B,              // a: coded text; "Yes" travels again
};
struct UiJourneyResult {
    u32 result;
    const void* address;                          // HostAddress of the server that refused
};
