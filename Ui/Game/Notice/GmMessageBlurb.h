#pragma once
#include "Engine/Frame/Frame.h"

// Shows the lines that the game server sends to the player. After each new line, it stays visible for a while. It is
// the only child of its UiFrameQueue, which exists for as long as this frame.
intptr_t GmMessageBlurbProc(const FrameMsg& msg, FrameArg a, FrameArg b);
