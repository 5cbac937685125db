#pragma once
#include "Engine/Frame/Frame.h"

// The map of where the player is, seen from above. It follows the player, and can be dragged and zoomed.
intptr_t MapWindowProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 { MAP_WINDOW_EMBEDDED = 0x400 };       // style: lies on the world map and shows the whole map, as it is
constexpr u32 MAP_WINDOW_SET_ANCHOR = 64;         // a: FramePoint in the parent, to which an embedded one points
constexpr u32 MAP_WINDOW_NOTIFY_FLAG = 6;         // a: Vec2 on the map; a flag of the compass was dropped there
