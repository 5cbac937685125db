#pragma once
#include "Engine/Frame/Frame.h"

// The content of the window for an announcement. Create parameter: the text as an encoded string.
intptr_t GmAnnouncementProc(const FrameMsg& msg, FrameArg a, FrameArg b);
