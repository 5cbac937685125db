#pragma once
#include "Engine/Frame/Frame.h"

// UiCtlBtnProc on the ground of a tooltip, for a button that stands alone before the world.
intptr_t UiCtlTipButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b);
