#pragma once
#include "Engine/Frame/Frame.h"

// Triangles, frames and bytes a second as a line of text, and a graph of the sounds in the performance display.
intptr_t GmPerfProc(const FrameMsg& msg, FrameArg a, FrameArg b);
