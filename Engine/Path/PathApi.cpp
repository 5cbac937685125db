/*
 * Answers path queries from the trapezoids, planes and obstacles that a PathContext holds.
 * PathIsWalkable builds on PathLocate and asks the obstacles only about points that lie on their
 * plane. A plane number indexes `maps` directly: PathGetProp tolerates one that is out of range,
 * while PathEnableMap asserts that it is valid.
 */
#include "Base/rtl/Log.h"
#include "Engine/Map/MapQuery.h"
#include "Engine/Path/PathMap.h"

#include <algorithm>

using namespace IPath;

void PathDestroy(PathContext* context) { delete context; }

PathPtr PathCreate(const MapGuid& guid) {
    PathPtr context(new PathContext);
    context->guid = guid;
    return context;
}

bool PathIsInSync(const PathContext& context) { return context.isInSync; }

PathProp PathGetProp(PathContext& context, u32 plane) {
    if (plane < context.maps.size())
        return context.maps[plane].prop;
    // Only log the first invalid plane of each map.
    if (!context.hasLoggedPlane) {
        context.hasLoggedPlane = true;
        const MapGuid& guid = context.guid;
        LogPrintf(LOG_PERF, "PathGetProp: Map=%d (guid=%08x-%08x-%08x-%08x)", plane, guid[0], guid[1], guid[2],
                  guid[3]);
        LogPrintf(LOG_PERF, "PathGetProp: mission=%d map=%d", MapGetMissionId(), plane);
    }
    return {};
}

u32 PathFindPropMap(PathContext& context, u32 prop, u32 instance) {
    const auto found = std::ranges::find_if(context.maps, [&](const PathMap& map) {
        return u32(map.prop.prop) == prop && u32(map.prop.instance) == instance;
    });
    // 0 is also the plane of the ground, so callers can't tell a missing prop from the ground by
    // this result.
    return found == context.maps.end() ? 0 : u32(found - context.maps.begin());
}

void PathEnableMap(PathContext& context, u32 plane, bool isEnabled) {
    ASSERT(plane < context.maps.size());
    context.maps[plane].isEnabled = isEnabled;
}

bool PathLocate(PathContext& context, const MapPoint& point) {
    constexpr f32 tolerance = 0.02f;              // for points on walls, where walks end
    const Position position = context.Locate(point);
    // Locate can return a different point from the one it was given, so finding a trapezoid isn't
    // enough: a result 0.01 away is accepted, one 0.03 away is not.
    return position.trapezoid != NONE && Vec2Length(position.point - point.Flat()) <= tolerance;
}

bool PathIsWalkable(PathContext& context, const Rect& mapRect, const MapPoint& point) {
    return PathLocate(context, point) && !context.obstacles.Covers(mapRect, point.Flat());
}

f32 PathSweepObstacles(PathContext& context, const Rect& mapRect, const MapPoint& start, const Vec2& velocity,
                       f32 radius, const Rect& within, MapObstacle& hit) {
    return context.obstacles.Sweep(mapRect, start.Flat(), velocity, radius, within, hit);
}

std::vector<Vec2> PathCollectWalls(const PathContext& context) {
    std::vector<Vec2> ends;
    // Stops at the first trapezoid of another plane, so those of the ground have to come first.
    for (u32 i = 0; i < context.trapezoids.size() && context.trapezoids[i].plane == 0; ++i)
        for (const Edge& edge : context.Edges(i))
            if (edge.neighbour == NONE)
                ends.insert(ends.end(), {edge.from, edge.to});
    return ends;
}

std::span<const MapObstacle> PathGetObstacles(const PathContext& context) { return context.obstacles.Circles(); }

// Shows how far PathFlood got in its search for walkable ground. Returns a byte for each terrain cell: 1 if it is
// blocked, or 0 if a walkable trapezoid reaches it. Each trapezoid is filled row by row.
std::vector<u8> PathFloodGrid(const PathContext& context, const Rect& mapRect) {
    const u32 columns = MathRoundU(mapRect.GetSize().x / TRN_CELL), rows = MathRoundU(mapRect.GetSize().y / TRN_CELL);
    // Clamps before the cast, because converting a negative float to u32 is undefined. Offsets
    // outside the map end up in the border cells.
    const auto toCell = [](f32 offset, u32 count) { return u32(std::clamp(offset / TRN_CELL, 0.0f, f32(count - 1))); };
    std::vector<u8> grid(size_t(columns) * rows, 1);
    for (const Trapezoid& t : context.trapezoids) {
        if (t.plane != 0 || t.top == t.bottom)
            continue;
        // `top` is the larger y of a trapezoid, but the smaller y of a rectangle.
        for (f32 y = std::min(t.top, mapRect.bottom); y > std::max(t.bottom, mapRect.top); y -= TRN_CELL) {
            // 0 at the top and 1 at the bottom. With top 10, bottom 2 and y 4 it is 0.75, so a
            // left side from x 0 to x 8 is at 6.
            const f32 fraction = (t.top - y) / (t.top - t.bottom);
            // Row 0 is at `mapRect.bottom`, the larger y, and later rows have smaller y.
            u8* row = &grid[size_t(toCell(mapRect.bottom - y, rows)) * columns];
            const u32 firstColumn = toCell(std::lerp(t.topLeft, t.bottomLeft, fraction) - mapRect.left, columns);
            const u32 lastColumn = toCell(std::lerp(t.topRight, t.bottomRight, fraction) - mapRect.left, columns);
            // The end is exclusive, hence the + 1. Each visited row clears at least one cell, even
            // if the trapezoid is narrower than a cell there.
            std::fill(row + firstColumn, row + std::max(firstColumn, lastColumn) + 1, 0);
        }
    }
    return grid;
}
