#pragma once
#include "Engine/Frame/Frame.h"

// The tournaments, and the parties of their rounds. Create parameter: the agent who tells of them, or 0.
intptr_t AtnMainProc(const FrameMsg& msg, FrameArg a, FrameArg b);

constexpr u32 ATN_MSG_OPEN = 64;                  // a: the address of a tournament's id; only that one is shown
enum : u32 {
    UI_MSG_TOURNAMENTS_IS_OPEN = 0x10000184,      // b: u32, which the window sets
    UI_MSG_TOURNAMENTS_SHOWN = 0x10000186,        // a: 1 opened, 0 closed
};

void AtnContextReset();                           // forgets which round was looked at in each tournament
