#pragma once
#include "Engine/Frame/FrEvent.h"

// The tournament window. It lists the tournaments, and the parties that take part in each round. Create parameter: the
// agent that opened it for the player, or 0.
intptr_t AtnMainProc(const FrameMsg& msg, FrameArg a, FrameArg b);

constexpr u32 ATN_MSG_OPEN = 64;                  // a: const u32*, a tournament's id; shows only that tournament
constexpr FrameEvent<bool&> UI_MSG_TOURNAMENTS_IS_OPEN = 0x10000184;    // set to true by the window
constexpr FrameEvent<bool> UI_MSG_TOURNAMENTS_SHOWN = 0x10000186;       // true: opened, false: closed

void AtnContextReset();                           // resets which round was last shown for each tournament
