#pragma once
#include "Engine/Frame/Frame.h"

// A button that drops the item in the character's hands. It is only visible while there is one.
intptr_t GmBundleProc(const FrameMsg& msg, FrameArg a, FrameArg b);
