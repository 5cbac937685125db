#pragma once
#include "Engine/Frame/Frame.h"

// The current map, seen from above. It follows the player, and can be dragged and zoomed.
intptr_t MapWindowProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 { MAP_WINDOW_EMBEDDED = 0x400 };       // style: on the world map; shows the whole map at its original size
constexpr u32 MAP_WINDOW_SET_ANCHOR = 64;         // a: FramePoint in the parent that an embedded window points to
constexpr u32 MAP_WINDOW_NOTIFY_FLAG = 6;         // a: Vec2 on the map, where a flag of the compass was dropped
