#pragma once
#include "Engine/Frame/Frame.h"

// The skills that the selected agent is using.
intptr_t GmSkMonitorProc(const FrameMsg& msg, FrameArg a, FrameArg b);
