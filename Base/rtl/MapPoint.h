#pragma once
#include "Base/rtl/Math.h"

#include <limits>

// A point on the map: its world coordinates, and the walkable surface that it is on. Plane 0 is the ground. In an unset
// point, x and y are infinite.
struct MapPoint {
    f32 x = std::numeric_limits<f32>::infinity();
    f32 y = std::numeric_limits<f32>::infinity();
    u32 plane = 0;

    bool IsSet() const { return x != MapPoint().x || y != MapPoint().y; }
    Vec2 Flat() const { return {x, y}; }
    bool operator==(const MapPoint&) const = default;
};
