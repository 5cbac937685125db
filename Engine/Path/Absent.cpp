/*
 * Weak fallbacks that answer path queries without any map data: every point is walkable, a walk or
 * route is a single straight leg, and no obstacle is ever hit. A context is only an address here,
 * and none of these functions reads through it.
 */
#include "Engine/Path/PathApi.h"

#include <limits>

// Stands in for path finding, which is still being built: one can walk everywhere. Weak: each operation is replaced by
// being there.

#define ABSENT [[gnu::weak]]

// Gives PathCreate a non-null address to return, which must never be dereferenced or deleted.
static u8 s_everywhere;

ABSENT void PathDestroy(PathContext*) {}
ABSENT PathPtr PathCreate(const MapGuid&) { return PathPtr(reinterpret_cast<PathContext*>(&s_everywhere)); }
ABSENT PathPtr PathImport(const MapGuid& guid, std::span<const u8>, MsProgress&) { return PathCreate(guid); }
ABSENT bool PathBloat(const MapRecord&, std::span<const u8>, MsProgress&, TArray<u8>&) { return false; }
ABSENT PathProp PathGetProp(PathContext&, u32) { return {}; }
ABSENT u32  PathFindPropMap(PathContext&, u32, u32) { return 0; }
ABSENT void PathEnableMap(PathContext&, u32, bool) {}
ABSENT bool PathLocate(PathContext&, const MapPoint&) { return true; }
ABSENT bool PathIsWalkable(PathContext&, const Rect&, const MapPoint&) { return true; }
ABSENT u32  PathWalk(PathContext&, const MapPoint& start, const Vec2& direction, f32 distance, bool,
                     std::span<MapPoint> points) {
    // The corner keeps the plane of the start, and `points` needs room for at least one element.
    points[0] = {start.x + direction.x * distance, start.y + direction.y * distance, start.plane};
    return 1;
}
ABSENT u32  PathFindRoute(PathContext&, const MapPoint&, const MapPoint& goal, f32, std::span<MapPoint> points) {
    points[0] = goal;
    return 1;
}
ABSENT f32  PathSweepObstacles(PathContext&, const Rect&, const MapPoint&, const Vec2&, f32, const Rect&,
                               MapObstacle&) {
    // The obstacle output stays unwritten.
    return std::numeric_limits<f32>::infinity();
}
