#pragma once
#include "Engine/Frame/Frame.h"

// The windows in which the player changes a character's appearance. The game view opens them.

intptr_t GmDyeProc(const FrameMsg& msg, FrameArg a, FrameArg b);            // create parameter: DyeRequest, or none
intptr_t GmHairStyleProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t GmMercenaryRosterProc(const FrameMsg& msg, FrameArg a, FrameArg b);
