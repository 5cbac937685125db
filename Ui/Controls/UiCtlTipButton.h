#pragma once
#include "Engine/Frame/Frame.h"

// UiCtlBtnProc with the background of a tooltip, for a single button in front of the world.
intptr_t UiCtlTipButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b);
