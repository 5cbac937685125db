#pragma once
#include "Base/rtl/Math.h"

#include <span>
#include <vector>

// Outlines on the ground that nobody can walk through. Only the work on where one can walk reads them.
struct CollPoint {
    Vec2 position;
    u8   flags;                                   // 1 and 2: here a way joins the outline
};
struct Collision {
    std::vector<std::vector<CollPoint>> outlines;
    bool Import(std::span<const u8> data);
};
