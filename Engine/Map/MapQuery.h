#pragma once
#include "Base/rtl/MapPoint.h"

#include <span>

// Questions to the current map about where one can walk. Without a map the world is an open plain.

Rect MapGetRect();
bool MapIsWalkable(const MapPoint& point);              // on a walkable surface and in no obstacle
bool MapIsOnPathMap(const MapPoint& point);             // on a walkable surface
f32  MapQueryAltitudeValue(const MapPoint& point, f32 radius);

// At most one more than the limit. A straight distance ignores walls.
f32  MapGetWalkDistance(const MapPoint& a, const MapPoint& b, f32 limit, bool isStraight = false);

// Both write the corners of the way and return how many: 0 when there is none.
u32  MapWalkDirection(const MapPoint& start, Vec2 way, bool isStraight, std::span<MapPoint> points);
u32  MapFindPath(const MapPoint& start, const MapPoint& goal, f32 lengthLimit, std::span<MapPoint> points);

// The seconds until a circle that moves so touches an obstacle, infinite when it never does. The obstacles are circles.
struct MapObstacle {
    Vec2 centre;
    f32  radius = 0;
};
f32  MapSweepObstacles(const MapPoint& start, Vec2 velocity, f32 radius, const Rect& within, MapObstacle& hit);
