#pragma once
#include "Base/rtl/Math.h"

#include <span>
#include <vector>

// Outlines on the ground that block characters. They are only needed to compute the walkable areas.
struct CollPoint {
    Vec2 position;
    u8   flags;                                   // not 0 if a link to another surface begins here
};
struct Collision {
    std::vector<std::vector<CollPoint>> outlines;
    bool Import(std::span<const u8> data);
};
