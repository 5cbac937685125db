#pragma once
#include "Engine/Frame/Frame.h"

// A place on the world map: its icon, with the frame's middle on the place, and its name below.
// Create parameter: the map.
intptr_t LocationTagProc(const FrameMsg& msg, FrameArg a, FrameArg b);

constexpr u32 LOCATION_TAG_SET_OVERVIEW = 65;     // a: whether it is seen from afar, small and without its name
enum : u32 { LOCATION_TAG_NOTIFY_CLICK = 6, LOCATION_TAG_NOTIFY_DOUBLE_CLICK = 7 };
