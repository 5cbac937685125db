#pragma once
#include "Engine/Frame/Frame.h"

// The button that drops what the character carries in its hands; seen only while it does.
intptr_t GmBundleProc(const FrameMsg& msg, FrameArg a, FrameArg b);
