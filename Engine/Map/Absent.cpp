#include "Engine/Map/Map.h"

// Stands in for the maps, which are still being built: an open plain. Weak, as all such stand-ins are: what replaces it
// only has to be there.

#define ABSENT [[gnu::weak]]

ABSENT Rect MapGetRect() {
    constexpr f32 half = 65'536;
    return {-half, -half, half, half};
}
ABSENT bool MapIsWalkable(const MapPoint&) { return true; }
ABSENT bool MapIsOnPathMap(const MapPoint&) { return true; }
ABSENT f32  MapQueryAltitudeValue(const MapPoint&, f32) { return 0; }
ABSENT f32  MapGetWalkDistance(const MapPoint& a, const MapPoint& b, f32 limit, bool) {
    return std::min(Vec2Length(a.Flat() - b.Flat()), limit + 1);
}
ABSENT u32  MapWalkDirection(const MapPoint& start, Vec2 way, bool, std::span<MapPoint> points) {
    points[0] = {start.x + way.x, start.y + way.y, start.plane};
    return 1;
}
ABSENT u32  MapFindPath(const MapPoint&, const MapPoint& goal, f32, std::span<MapPoint> points) {
    points[0] = goal;
    return 1;
}
ABSENT f32  MapSweepObstacles(const MapPoint&, Vec2, f32, const Rect&, MapObstacle&) {
    return std::numeric_limits<f32>::infinity();
}
ABSENT void MapSetDetailSetting(u32, u32) {}
