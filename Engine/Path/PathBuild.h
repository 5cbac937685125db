#pragma once
#include "Engine/Path/PathFile.h"

#include <map>
#include <optional>

// From the outlines of a plane to its trapezoids. Points are whole numbers here, so that no decision depends on
// rounding.

namespace IPath {

struct Point {
    static constexpr s32 PER_UNIT = 64;
    static constexpr f32 FARTHEST = 2'000'000;    // units; products of two differences fit 64 bits

    s32 y, x;                                     // of two points on one line the right one counts as the upper one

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
    s64 Side(const Point& p) const {              // positive to its right, which is below a level one
        return s64(p.y - upper.y) * (lower.x - upper.x) - s64(p.x - upper.x) * (lower.y - upper.y);
    }
};

struct PathPortalRecord {
    enum Sides : u8 { FROM_LEFT = 0x1, FROM_RIGHT = 0x2 };      // one alone: routes pass it only that way
    u16 otherPlane, number;
    u8  sides;
};

struct PathPlaneOutline {
    std::vector<PathSegment> segments;            // best in no order at all
    std::vector<PathPortalRecord> portals;
    std::vector<Point> seeds;                     // only what can be reached from one is kept
};

// Cuts them wherever they cross or touch, and drops the later of two that are the same. False when that finds no end.
bool PathSplitSegments(std::vector<PathSegment>& segments);

// How far each seam reaches on the planes that are built: by plane and number of the portal, its upper and lower end
using PathSeams = std::map<std::pair<u32, u16>, std::pair<Point, Point>>;

// Nothing when a seed isn't walled in or a portal is unsound; the log tells. A plane's portals are cut to what the
// planes before it have of the same seam.
std::optional<PathFileMap> PathBuildMap(u32 plane, PathPlaneOutline outline, PathSeams& seams);

} // namespace IPath
