#include "Engine/Graphics/GrCull.h"
#include "Engine/Graphics/GrTrans.h"

#include <limits>

void GrCullGroundGrid(const Vec2& origin, const Vec2& cell, std::span<GrSpan> rows) {
    constexpr f32 most = 1'000'000;               // columns
    GrFrustum frustum;
    GrTransGetFrustum(frustum);
    // Seen from above the view is the outline of its five points, in cells. In the band of a row that reaches as far as
    // any line between two of them does.
    Vec2 points[5];
    for (u32 i = 0; i < 5; ++i)
        points[i] = {(frustum.points[i].x - origin.x) / cell.x, (frustum.points[i].y - origin.y) / cell.y};
    for (size_t row = 0; row < rows.size(); ++row) {
        f32 left = std::numeric_limits<f32>::infinity(), right = -left;
        const auto reach = [&](f32 x) {
            left = std::min(left, x);
            right = std::max(right, x);
        };
        const f32 edges[] = {f32(row), f32(row + 1)};
        for (u32 i = 0; i < 5; ++i) {
            const Vec2& a = points[i];
            if (a.y >= edges[0] && a.y <= edges[1])
                reach(a.x);
            for (u32 k = i + 1; k < 5; ++k)
                for (const f32 y : edges)
                    if (const Vec2& b = points[k]; (a.y < y) != (b.y < y))
                        reach(a.x + (b.x - a.x) * (y - a.y) / (b.y - a.y));
        }
        rows[row] = left <= right ? GrSpan{s32(std::floor(std::clamp(left, -most, most))),
                                           s32(std::ceil(std::clamp(right, -most, most)))}
                                  : GrSpan{0, 0};
    }
}
