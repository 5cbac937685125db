#pragma once
#include "Base/rtl/MapPoint.h"

#include <cmath>

// Returns true if a point from the server can be on a map. Cameras, grids and sounds can't handle others.
inline bool ClientIsValidPoint(const MapPoint& point) {
    constexpr f32 maxCoordinate = 1e6f;
    return std::fabs(point.x) <= maxCoordinate && std::fabs(point.y) <= maxCoordinate;
}

// Returns an unset point instead of an invalid one. For flags and markers, which may be unset.
inline MapPoint ClientValidPointOrNone(const MapPoint& point) { return ClientIsValidPoint(point) ? point : MapPoint(); }
