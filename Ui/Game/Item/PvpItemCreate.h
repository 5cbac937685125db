#pragma once
#include "Engine/Frame/Frame.h"

// Makes equipment for a PvP character and its heroes. It stays empty for other characters.
intptr_t PvpItemCreateProc(const FrameMsg& msg, FrameArg a, FrameArg b);

bool PvpItemIntIsLocked(u32 upgrade);
