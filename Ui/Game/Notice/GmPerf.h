#pragma once
#include "Engine/Frame/Frame.h"

// A line with the number of triangles, the frames per second and the bytes per second. Also adds a graph with sound
// statistics to the performance display.
intptr_t GmPerfProc(const FrameMsg& msg, FrameArg a, FrameArg b);
