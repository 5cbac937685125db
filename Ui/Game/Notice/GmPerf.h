#pragma once
#include "Engine/Frame/Frame.h"

// A line of text with the triangles, and the frames and bytes per second. Also adds a graph about sounds to the
// performance display.
intptr_t GmPerfProc(const FrameMsg& msg, FrameArg a, FrameArg b);
