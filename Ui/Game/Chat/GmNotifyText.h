#pragma once
#include "Engine/Frame/Frame.h"

// A line that fades in, stays as long as it takes to read and goes; an entry of a UiFrameQueue. Create parameter: the
// coded text.
intptr_t GmNotifyTextProc(const FrameMsg& msg, FrameArg a, FrameArg b);
