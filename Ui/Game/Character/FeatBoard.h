#pragma once
#include "Engine/Frame/Frame.h"

// The best results in a mission. UI_MSG_SERVICE_FEATS selects them: the window's creator has to pass that message on.
intptr_t FeatBoardProc(const FrameMsg& msg, FrameArg a, FrameArg b);
