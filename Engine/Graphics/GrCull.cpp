#include "Engine/Graphics/GrCull.h"
#include "Engine/Graphics/GrTrans.h"

#include <limits>

void GrCullGroundGrid(const Vec2& origin, const Vec2& cellSize, std::span<GrSpan> rows) {
    constexpr f32 maxColumn = 1'000'000;
    GrFrustum frustum;
    GrTransGetFrustum(frustum);
    // Seen from above, the view is the outline of its five points. In a row of cells, it extends as far as any of the
    // lines between two of these points.
    Vec2 points[5];                               // in cells
    for (u32 i = 0; i < 5; ++i) {
        points[i] = {(frustum.points[i].x - origin.x) / cellSize.x, (frustum.points[i].y - origin.y) / cellSize.y};
    }
    for (size_t row = 0; row < rows.size(); ++row) {
        f32 left = std::numeric_limits<f32>::infinity(), right = -left;
        const auto extendTo = [&](f32 x) {
            left = std::min(left, x);
            right = std::max(right, x);
        };
        const f32 edges[] = {f32(row), f32(row + 1)};
        for (u32 i = 0; i < 5; ++i) {
            const Vec2& a = points[i];
            if (a.y >= edges[0] && a.y <= edges[1])
                extendTo(a.x);
            for (u32 k = i + 1; k < 5; ++k) {
                const Vec2& b = points[k];
                for (const f32 y : edges) {
                    if ((a.y < y) != (b.y < y))
                        extendTo(a.x + (b.x - a.x) * (y - a.y) / (b.y - a.y));
                }
            }
        }
        rows[row] = {0, 0};
        if (left <= right) {
            rows[row] = {s32(std::floor(std::clamp(left, -maxColumn, maxColumn))),
                         s32(std::ceil(std::clamp(right, -maxColumn, maxColumn)))};
        }
    }
}
