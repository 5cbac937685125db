#pragma once
#include "Engine/Frame/Frame.h"

// The best results in a mission. The window's creator has to forward UI_MSG_SERVICE_FEATS to the window. This message
// says which mission to show.
intptr_t FeatBoardProc(const FrameMsg& msg, FrameArg a, FrameArg b);
