#pragma once
#include "Engine/Frame/Frame.h"

// The best results in a mission. It shows those that UI_MSG_SERVICE_FEATS names, which its opener passes on to it.
intptr_t FeatBoardProc(const FrameMsg& msg, FrameArg a, FrameArg b);
