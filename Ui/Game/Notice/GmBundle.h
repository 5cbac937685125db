#pragma once
#include "Engine/Frame/Frame.h"

// A button for dropping the item that the player's character is carrying. It is only visible while there is one.
intptr_t GmBundleProc(const FrameMsg& msg, FrameArg a, FrameArg b);
