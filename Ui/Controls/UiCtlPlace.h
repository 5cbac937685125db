#pragma once
#include "Engine/Frame/Frame.h"

// Lies over a sibling while the player arranges the interface: moves and sizes it, and stores where it is.
intptr_t UiCtlPlaceProc(const FrameMsg& msg, FrameArg a, FrameArg b);
struct UiPlaceTarget {                          // the create parameter
    u32 child;
    u32 placement;                              // of the preferences
};
constexpr u32 UI_MSG_ARRANGING_ENDED = 0x10000172;          // all of them go
constexpr u32 UI_MSG_ARRANGING_SHOWN = 0x10000173;          // a: whether they are to be seen
