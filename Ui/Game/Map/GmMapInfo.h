#pragma once
#include "Engine/Frame/Frame.h"

// Describes a location on the world map and offers to travel there. For a port, offers its destinations instead. Create
// parameter: MapInfoLocation.
intptr_t MapInfoProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct MapInfoLocation {
    u32 map;
    FramePoint icon;                              // position in the parent
};
constexpr u32 MAP_INFO_NOTIFY_TRAVEL = 6;         // a: UiLocation
