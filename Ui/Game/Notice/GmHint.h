#pragma once
#include "Engine/Frame/Frame.h"

// A tip with a picture, or with one of the own skills; an entry of a UiFrameQueue. Create parameter: HintMsg.
intptr_t GmHintProc(const FrameMsg& msg, FrameArg a, FrameArg b);
