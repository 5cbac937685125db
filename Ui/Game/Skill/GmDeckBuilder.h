#pragma once
#include "Engine/Frame/Frame.h"

// The skills window: professions, attributes and skill bar of the player's character or a hero. It sets its own title.
// Create parameter: the agent to show first, or 0.
intptr_t GmDeckBuilderProc(const FrameMsg& msg, FrameArg a, FrameArg b);
