#pragma once
#include "Base/rtl/MapPoint.h"

#include <cmath>

// Whether a server's point can lie on any map. Cameras, grids and sounds can't compute with the others.
inline bool ClientIsValidPoint(const MapPoint& point) {
    constexpr f32 furthest = 1e6f;
    return std::fabs(point.x) <= furthest && std::fabs(point.y) <= furthest;
}

// For flags and marks, which may be nowhere.
inline MapPoint ClientValidPointOrNone(const MapPoint& point) { return ClientIsValidPoint(point) ? point : MapPoint(); }
