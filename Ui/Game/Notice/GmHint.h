#pragma once
#include "Engine/Frame/Frame.h"

// A tip with an image, or with one of the player's skills. A child of a UiFrameQueue. Create parameter: HintMsg.
intptr_t GmHintProc(const FrameMsg& msg, FrameArg a, FrameArg b);
