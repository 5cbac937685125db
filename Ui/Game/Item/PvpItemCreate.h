#pragma once
#include "Engine/Frame/Frame.h"

// Creates equipment for a PvP character and its heroes. For other characters, the window is empty.
intptr_t PvpItemCreateProc(const FrameMsg& msg, FrameArg a, FrameArg b);

bool PvpItemIntIsLocked(u32 upgrade);
