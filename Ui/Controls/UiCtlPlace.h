#pragma once
#include "Engine/Frame/FrEvent.h"

// Covers a sibling while the player customises the interface: moves and resizes it, and saves its position.
intptr_t UiCtlPlaceProc(const FrameMsg& msg, FrameArg a, FrameArg b);
struct UiPlaceTarget {                          // the create parameter
    u32 child;
    u32 placement;                              // index in the preferences
};
constexpr FrameEvent<> UI_MSG_ARRANGING_ENDED = 0x10000172;         // destroys all these covers
constexpr FrameEvent<bool> UI_MSG_ARRANGING_SHOWN = 0x10000173;     // whether the covers are visible
