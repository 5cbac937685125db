#pragma once
#include "Base/rtl/MapPoint.h"
#include "Engine/Frame/Frame.h"

#include <span>

// A round map of the surroundings that rotates with the camera. On it, the player can draw for the party and place
// flags for companions to move to.
intptr_t CompassProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// Flag 0 belongs to the whole party, flags 1 to 7 to the heroes in their order.
constexpr u32 COMPASS_FLAGS = 8, COMPASS_NO_FLAG = COMPASS_FLAGS;

// Messages that return something also write it to `b`, the address of a u32, if it is given.
enum : u32 {
    // a: Vec2, from -1 to 1 on the screen. The transform stacks must contain the camera's view and projection. Returns
    // false if no flag was being placed.
    COMPASS_MSG_PLACE_AT_SCREEN_POINT = 64,
    COMPASS_MSG_PLACE_AT_WORLD_POINT = 65,        // a: Vec2 on the map
    COMPASS_MSG_IS_PLACING = 66,                  // returns a bool
    COMPASS_MSG_SHOW_PATH = 67,                   // a: CompassPath
    COMPASS_MSG_COMMAND_KEY = 68,                 // a: flag, removed by a second press; or COMPASS_NO_FLAG to cancel
    COMPASS_MSG_CLEAR_FLAGS = 69,
    COMPASS_MSG_GET_COMMAND = 70,                 // returns the flag that is being placed
    COMPASS_MSG_IS_FLAG_PLACED = 71,              // a: flag; returns a bool
};
struct CompassPath {
    std::span<const MapPoint> points;
};

// A burst of light around the centre of the frame, which is destroyed after a second. Create parameter: the address of
// the burst's radius, an f32.
intptr_t CompassQuestEffectProc(const FrameMsg& msg, FrameArg a, FrameArg b);
