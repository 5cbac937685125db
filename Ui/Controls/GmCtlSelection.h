#pragma once
#include "Engine/Frame/Frame.h"

// The highlight of a list entry, as a child behind its others. The mouse goes through it.
intptr_t GmCtlSelectionProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 { SELECTION_SET_HOVER = 64, SELECTION_SET_SELECTED = 65 };       // a: on or off
