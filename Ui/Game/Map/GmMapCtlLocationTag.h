#pragma once
#include "Engine/Frame/Frame.h"

// A location on the world map: its icon in the centre of the frame, and its name below. Create parameter: the map.
intptr_t LocationTagProc(const FrameMsg& msg, FrameArg a, FrameArg b);

constexpr u32 LOCATION_TAG_SET_OVERVIEW = 65;     // a: whether the map is zoomed out; shows only a small icon then
enum : u32 { LOCATION_TAG_NOTIFY_CLICK = 6, LOCATION_TAG_NOTIFY_DOUBLE_CLICK = 7 };
