#pragma once
#include "Engine/Frame/Frame.h"

// The map of a continent over the whole screen, on which the player chooses where to travel.
// Create parameter: the world.
intptr_t MapWorldProc(const FrameMsg& msg, FrameArg a, FrameArg b);

constexpr u32 MAP_WORLD_SET_SHOWN = 64;           // a: 1, or 0 while it fades out and lets the mouse through
constexpr u32 MAP_WORLD_NOTIFY_CLOSE = 6;         // it wants to be closed
