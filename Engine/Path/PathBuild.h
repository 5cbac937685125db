#pragma once
#include "Engine/Path/PathFile.h"

#include <map>
#include <optional>

// Divides a plane into trapezoids, given its outlines. The coordinates are integers here, so that no decision depends
// on rounding.

namespace IPath {

struct Point {
    static constexpr s32 PER_UNIT = 64;
    static constexpr f32 MAX_COORDINATE = 2'000'000;            // units; products of two differences fit into 64 bits

    s32 y, x;                                     // compared in this order: at the same y, the right point is higher

    static Point From(const Vec2& p) { return {s32(std::lround(p.y * PER_UNIT)), s32(std::lround(p.x * PER_UNIT))}; }
    Vec2 ToUnits() const { return {f32(x) / PER_UNIT, f32(y) / PER_UNIT}; }
    auto operator<=>(const Point&) const = default;
};

struct PathSegment {
    Point upper, lower;
    u16   portal = PathFileMap::NO_PORTAL;

    static PathSegment Between(const Point& a, const Point& b, u16 portal = PathFileMap::NO_PORTAL) {
        return {std::max(a, b), std::min(a, b), portal};
    }
    // Returns a positive value if the point is to the right of the segment. For a horizontal segment, that means below
    // it.
    s64 SideOf(const Point& p) const {
        return s64(p.y - upper.y) * (lower.x - upper.x) - s64(p.x - upper.x) * (lower.y - upper.y);
    }
};

// A portal: one side of a seam, where two planes meet.
struct PathPortalRecord {
    enum Sides : u8 { FROM_LEFT = 0x1, FROM_RIGHT = 0x2 };      // if only one is set, routes pass only from that side
    u16 otherPlane, number;
    u8  sides;
};

struct PathPlaneOutline {
    std::vector<PathSegment> segments;            // building is fastest if they are in random order
    std::vector<PathPortalRecord> portals;
    std::vector<Point> seeds;                     // areas that can't be reached from a seed are left out
};

// Cuts the segments wherever they cross or touch, and removes duplicates. Returns false if this takes too many rounds.
bool PathSplitSegments(std::vector<PathSegment>& segments);

// The upper and lower end of each seam on the planes that have been built, by plane and number of the portal.
using PathSeams = std::map<std::pair<u32, u16>, std::pair<Point, Point>>;

// Returns nothing if a seed isn't surrounded by walls or if a portal is invalid, and logs the reason. Where a plane
// that was built earlier has a shorter part of a seam, the portals of this plane are shortened, too.
std::optional<PathFileMap> PathBuildMap(u32 plane, PathPlaneOutline outline, PathSeams& seams);

} // namespace IPath
