#pragma once
#include "Engine/Frame/Frame.h"

// A line with the number of triangles, and the frames and bytes per second. Also adds a graph for the sounds to the
// performance display.
intptr_t GmPerfProc(const FrameMsg& msg, FrameArg a, FrameArg b);
