#pragma once
#include "Engine/Frame/Frame.h"

// The player's target: its name and health on a panel in the colour of its side, and a button that lets go of it.
intptr_t GmAgentSelectionProc(const FrameMsg& msg, FrameArg a, FrameArg b);
