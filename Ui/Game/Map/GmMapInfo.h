#pragma once
#include "Engine/Frame/Frame.h"

// Tells of a place on the world map and offers to travel there, or from a port to where it leads.
// Create parameter: MapInfoPlace.
intptr_t MapInfoProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct MapInfoPlace {
    u32 map;
    FramePoint icon;                              // in the parent
};
constexpr u32 MAP_INFO_NOTIFY_TRAVEL = 6;         // a: UiLocation
