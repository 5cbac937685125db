#pragma once
#include "Base/rtl/MapPoint.h"
#include "Engine/Frame/Frame.h"

#include <span>

// The round map of what is near, turned with the camera. The player draws on it for the party and sends companions
// to flags with it.
intptr_t CompassProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// Flag 0 is that of the whole party, 1 to 7 are those of the heroes in their order.
constexpr u32 COMPASS_FLAGS = 8, COMPASS_NO_FLAG = COMPASS_FLAGS;

// Those that answer do so by their result, and through b: u32 when that is given.
enum : u32 {
    // a: Vec2, from -1 to 1 on the screen, with the camera on the transform stacks. Answers whether it was placing.
    COMPASS_MSG_PLACE_AT_SCREEN_POINT = 64,
    COMPASS_MSG_PLACE_AT_WORLD_POINT = 65,        // a: Vec2 on the map
    COMPASS_MSG_IS_PLACING = 66,                  // answers
    COMPASS_MSG_SHOW_PATH = 67,                   // a: CompassPath
    COMPASS_MSG_COMMAND_KEY = 68,                 // a: flag; twice in a row removes it. COMPASS_NO_FLAG ends placing
    COMPASS_MSG_CLEAR_FLAGS = 69,
    COMPASS_MSG_GET_COMMAND = 70,                 // answers the flag that is being placed
    COMPASS_MSG_IS_FLAG_PLACED = 71,              // a: flag; answers
};
struct CompassPath {
    std::span<const MapPoint> points;
};

// A burst of light around the frame's middle, which destroys the frame after a second. Create parameter: the address
// of its radius, an f32.
intptr_t CompassQuestEffectProc(const FrameMsg& msg, FrameArg a, FrameArg b);
