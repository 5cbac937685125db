#pragma once
#include "Engine/Frame/Frame.h"

// A check box that hides the interface and the pointer while the player is idle, to show only the world. Any input
// shows them again. There is only one: creating another one destroys it.
intptr_t UiCtlHideUiProc(const FrameMsg& msg, FrameArg a, FrameArg b);
