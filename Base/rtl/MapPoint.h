#pragma once
#include "Base/rtl/Math.h"

#include <limits>

// A place on the map: in world units, on one of its walkable surfaces. Plane 0 is the ground. Without a place x and y
// are infinite.
struct MapPoint {
    f32 x = std::numeric_limits<f32>::infinity();
    f32 y = std::numeric_limits<f32>::infinity();
    u32 plane = 0;

    bool IsSet() const { return x != MapPoint().x || y != MapPoint().y; }
    Vec2 Flat() const { return {x, y}; }
    bool operator==(const MapPoint&) const = default;
};
