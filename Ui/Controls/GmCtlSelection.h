#pragma once
#include "Engine/Frame/Frame.h"

// The highlight of a list entry: a child that is drawn behind its siblings and ignores the mouse.
intptr_t GmCtlSelectionProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 { SELECTION_SET_HOVER = 64, SELECTION_SET_SELECTED = 65 };       // a: on or off
