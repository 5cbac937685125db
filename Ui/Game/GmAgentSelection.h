#pragma once
#include "Engine/Frame/Frame.h"

// Shows the name and health of the player's target, on a panel in the colour of its allegiance, and a button that
// clears the target.
intptr_t GmAgentSelectionProc(const FrameMsg& msg, FrameArg a, FrameArg b);
