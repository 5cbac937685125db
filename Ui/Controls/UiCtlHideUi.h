#pragma once
#include "Engine/Frame/Frame.h"

// A check box that hides the interface and the pointer when the player does nothing for a while, to look at the world.
// Any input brings them back. A new one takes the place of the last.
intptr_t UiCtlHideUiProc(const FrameMsg& msg, FrameArg a, FrameArg b);
