#include "Engine/Map/ZnInt.h"
#include "Engine/Services/GridWalker.h"

namespace {

// Whether an edge touches a rectangle: clipped by its four sides something is left.
bool Touches(const Vec2& a, const Vec2& b, const Rect& rect) {
    f32 from = 0, to = 1;
    const Vec2 d = b - a;
    const auto clip = [&](f32 start, f32 way, f32 low, f32 high) {
        if (way == 0)
            return start >= low && start <= high;
        const f32 t0 = (low - start) / way, t1 = (high - start) / way;
        from = std::max(from, std::min(t0, t1));
        to = std::min(to, std::max(t0, t1));
        return from <= to;
    };
    return clip(a.x, d.x, rect.left, rect.right) && clip(a.y, d.y, rect.top, rect.bottom);
}

s32 CoverCells(const ZnCellRange& r) { return (r.c1 - r.c0) * (r.r1 - r.r0); }

} // namespace

Rect Zone::Bounds() const {
    Rect bounds = {outline[0].x, outline[0].y, outline[0].x, outline[0].y};
    for (const Vec2& corner : outline)
        bounds = {std::min(bounds.left, corner.x), std::min(bounds.top, corner.y), std::max(bounds.right, corner.x),
                  std::max(bounds.bottom, corner.y)};
    return bounds;
}

void Zone::BuildCover(const Rect& mapRect) {
    const Rect b = Bounds();
    const Rect in = {std::max(b.left, mapRect.left), std::max(b.top, mapRect.top), std::min(b.right, mapRect.right),
                     std::min(b.bottom, mapRect.bottom)};
    cover = {};
    coverBits.clear();
    if (!(in.left < in.right && in.top < in.bottom))
        return;
    cover = {s32(std::floor(in.left / COVER_CELL)), s32(std::floor(in.top / COVER_CELL)),
             s32(std::ceil(in.right / COVER_CELL)), s32(std::ceil(in.bottom / COVER_CELL))};
    cover.c1 = cover.c0 + (cover.c1 - cover.c0 + 3) / 4 * 4;    // whole bytes
    coverBits.assign(size_t(CoverCells(cover)) / 4, 0);
    u32 index = 0;
    for (s32 row = cover.r0; row < cover.r1; ++row)
        for (s32 column = cover.c0; column < cover.c1; ++column, ++index) {
            const Vec2 corner = {f32(column) * COVER_CELL, f32(row) * COVER_CELL};
            const Rect cell = {corner.x, corner.y, corner.x + COVER_CELL, corner.y + COVER_CELL};
            bool isCrossed = false;
            for (size_t i = 0; i < outline.size() && !isCrossed; ++i)
                isCrossed = Touches(outline[i], outline[(i + 1) % outline.size()], cell);
            const Cover value = isCrossed ? CROSSED : PointInPolygon(corner, outline) ? INSIDE : OUTSIDE;
            coverBits[index / 4] |= u8(value << (6 - index % 4 * 2));
        }
}

Zone::Cover Zone::Classify(const ZnCellRange& range) const {
    const ZnCellRange both = {std::max(range.c0, cover.c0), std::max(range.r0, cover.r0), std::min(range.c1, cover.c1),
                              std::min(range.r1, cover.r1)};
    if (both.c0 >= both.c1 || both.r0 >= both.r1)
        return OUTSIDE;
    bool isInside = false;
    for (s32 row = both.r0; row < both.r1; ++row)
        for (s32 column = both.c0; column < both.c1; ++column) {
            const u32 index = u32((row - cover.r0) * (cover.c1 - cover.c0) + column - cover.c0);
            const u32 value = coverBits[index / 4] >> (6 - index % 4 * 2) & 3;
            if (value == CROSSED)
                return CROSSED;
            isInside |= value == INSIDE;
        }
    return !isInside ? OUTSIDE : CoverCells(both) == CoverCells(range) ? INSIDE : CROSSED;
}

bool Zone::ContainsCircle(const Vec2& centre, f32 radius) const {
    for (size_t i = 0; i < outline.size(); ++i)
        if (MathDistSqPointSegment2d(centre, outline[i], outline[(i + 1) % outline.size()]) < radius * radius)
            return false;
    return PointInPolygon(centre, outline);
}
