#pragma once
#include "Engine/Frame/Frame.h"

// The character sheet: experience and level, and pages for factions, titles and the account's tournament record.
intptr_t AttribFrameProc(const FrameMsg& msg, FrameArg a, FrameArg b);
