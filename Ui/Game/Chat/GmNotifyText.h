#pragma once
#include "Engine/Frame/Frame.h"

// A line of text that fades in, stays as long as it takes to read and fades out. It is an entry of a UiFrameQueue.
// Create parameter: the text as an encoded string.
intptr_t GmNotifyTextProc(const FrameMsg& msg, FrameArg a, FrameArg b);
