#pragma once
#include "Engine/Frame/Frame.h"

// The character's sheet: its experience, and pages for factions, titles and the account's record.
intptr_t AttribFrameProc(const FrameMsg& msg, FrameArg a, FrameArg b);
