#pragma once
#include "Engine/Frame/Frame.h"

// Shows the lines that the game server has sent for the player, for a while after each new line. It is the only child
// of its UiFrameQueue, which exists for as long as this frame.
intptr_t GmMessageBlurbProc(const FrameMsg& msg, FrameArg a, FrameArg b);
