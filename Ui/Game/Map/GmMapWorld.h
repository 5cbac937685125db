#pragma once
#include "Engine/Frame/Frame.h"

// The map of a continent, which fills the screen and lets the player choose where to travel. Create parameter: the
// world.
intptr_t MapWorldProc(const FrameMsg& msg, FrameArg a, FrameArg b);

constexpr u32 MAP_WORLD_SET_SHOWN = 64;           // a: 1, or 0 while the map fades out and ignores the mouse
constexpr u32 MAP_WORLD_NOTIFY_CLOSE = 6;         // the parent should close the map
