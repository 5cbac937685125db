#include "Engine/Graphics/GrCull.h"
#include "Engine/Graphics/GrTrans.h"

#include <algorithm>
#include <limits>

namespace {

constexpr u32 POINT_COUNT = 5;                    // the camera and the corners of the far plane

// A range of x coordinates. Empty if `left` is greater than `right`.
struct Extent {
    f32 left = std::numeric_limits<f32>::infinity(), right = -left;

    void Include(f32 x) {
        left = std::min(left, x);
        right = std::max(right, x);
    }
};

// Returns how far the outline of the points extends to the left and right between two values of y.
Extent GetExtent(const Vec2 (&points)[POINT_COUNT], f32 minY, f32 maxY) {
    Extent extent;
    for (const Vec2& point : points)
        if (point.y >= minY && point.y <= maxY)
            extent.Include(point.x);
    // Include the positions where the lines between the points cross the limits.
    for (u32 i = 0; i < POINT_COUNT; ++i) {
        for (u32 k = i + 1; k < POINT_COUNT; ++k) {
            const Vec2 &a = points[i], &b = points[k];
            for (const f32 y : {minY, maxY}) {
                const bool crosses = (a.y < y) != (b.y < y);
                if (crosses)
                    extent.Include(a.x + (b.x - a.x) * (y - a.y) / (b.y - a.y));
            }
        }
    }
    return extent;
}

}  // namespace

void GrCullGroundGrid(const Vec2& origin, const Vec2& cellSize, std::span<GrSpan> rows) {
    constexpr f32 maxColumn = 1'000'000;
    GrFrustum frustum;
    GrTransGetFrustum(frustum);
    // Seen from above, the view is the outline of these points.
    Vec2 points[POINT_COUNT];                     // in cells
    for (u32 i = 0; i < POINT_COUNT; ++i)
        points[i] = {(frustum.points[i].x - origin.x) / cellSize.x, (frustum.points[i].y - origin.y) / cellSize.y};
    for (size_t row = 0; row < rows.size(); ++row) {
        const Extent extent = GetExtent(points, f32(row), f32(row + 1));
        rows[row] = {0, 0};
        if (extent.left <= extent.right) {
            rows[row] = {s32(std::floor(std::clamp(extent.left, -maxColumn, maxColumn))),
                         s32(std::ceil(std::clamp(extent.right, -maxColumn, maxColumn)))};
        }
    }
}
