#pragma once
#include "Engine/Frame/Frame.h"

// The lines that the game server has for the player, for a while whenever one comes. The one entry of its UiFrameQueue,
// for as long as that lasts.
intptr_t GmMessageBlurbProc(const FrameMsg& msg, FrameArg a, FrameArg b);
