#pragma once
#include "Engine/Frame/Frame.h"

// The content of the window for an announcement. Create parameter: the coded text.
intptr_t GmAnnouncementProc(const FrameMsg& msg, FrameArg a, FrameArg b);
