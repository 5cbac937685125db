#include "Engine/Map/ZnInt.h"

namespace {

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
            const Cover value = ClassifyCell({f32(column) * COVER_CELL, f32(row) * COVER_CELL});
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

// ---- The tree ----

void Zone::SetOutline(std::vector<Vec2> corners) {
    outline = std::move(corners);
    ASSERT(outline.size() > 2);
    std::vector<Edge> edges;
    for (size_t i = 0; i < outline.size(); ++i)
        edges.push_back({outline[i], outline[(i + 1) % outline.size()] - outline[i]});
    const size_t shuffled = edges.size() - 1;     // the closing edge comes last
    CRandomLcg random;
    for (size_t i = 0; i < shuffled; ++i)
        std::swap(edges[i], edges[random.NextU32() % shuffled]);
    m_edges.assign(1, edges[0]);
    for (size_t i = 1; i < edges.size(); ++i)
        Insert(edges[i], 0);
}

void Zone::Insert(const Edge& edge, u32 at) {
    constexpr f32 END = 0.0001f;                  // a cut so near one is none
    const auto descend = [&](const Edge& part, bool isBefore) {
        u32& child = isBefore ? m_edges[at].before : m_edges[at].behind;
        if (child != NONE)
            return Insert(part, child);
        child = u32(m_edges.size());
        m_edges.push_back(part);
    };
    const f32 start = m_edges[at].Side(edge.from), end = m_edges[at].Side(edge.from + edge.way);
    const f32 t = start / (start - end);
    if (start != end && t > END && t < 1 - END) {
        const Vec2 cut = edge.way * t;
        descend({edge.from, cut}, start > 0);
        descend({edge.from + cut, edge.way - cut}, start <= 0);
    } else {
        descend(edge, m_edges[at].Side(edge.from + edge.way * 0.5f) > 0);
    }
}

bool Zone::ContainsPoint(const Vec2& point) const {
    for (u32 at = 0;;) {
        const bool isBefore = m_edges[at].Side(point) > 0;
        at = isBefore ? m_edges[at].before : m_edges[at].behind;
        if (at == NONE)
            return isBefore;
    }
}

bool Zone::ContainsCircle(const Vec2& centre, f32 radius) const { return ContainsCircle(centre, radius, 0); }

bool Zone::ContainsCircle(const Vec2& centre, f32 radius, u32 at) const {
    for (;;) {
        const Edge& edge = m_edges[at];
        const f32 side = edge.Side(centre);
        if (side * side < radius * radius * Vec2LengthSq(edge.way))
            return edge.before != NONE && edge.behind != NONE && ContainsCircle(centre, radius, edge.before) &&
                   ContainsCircle(centre, radius, edge.behind);
        at = side > 0 ? edge.before : edge.behind;
        if (at == NONE)
            return side > 0;
    }
}

// Which parts of a line lie inside
Zone::Parts Zone::Clip(const Vec2& from, const Vec2& to, u32 at) const {
    const Edge& edge = m_edges[at];
    const f32 start = edge.Side(from), end = edge.Side(to);
    const auto before = [&](const Vec2& a, const Vec2& b) {
        return edge.before == NONE ? Parts{true, true} : Clip(a, b, edge.before);
    };
    const auto behind = [&](const Vec2& a, const Vec2& b) {
        return edge.behind == NONE ? Parts{false, false} : Clip(a, b, edge.behind);
    };
    if ((start < 0 && end > 0) || (start > 0 && end < 0)) {
        const Vec2 cut = from + (to - from) * (start / (start - end));
        const Parts a = start > 0 ? before(from, cut) : before(cut, to);
        const Parts b = start > 0 ? behind(cut, to) : behind(from, cut);
        return {a.isAnyInside || b.isAnyInside, a.isAllInside && b.isAllInside};
    }
    return start > 0 ? before(from, to) : behind(from, to);
}

// Only its sides count, and its lower left corner: an area that touches none of them is none.
Zone::Cover Zone::ClassifyCell(const Vec2& p) const {
    const Vec2 right = {p.x + COVER_CELL, p.y}, top = {p.x, p.y + COVER_CELL}, both = {right.x, top.y};
    const std::pair<Vec2, Vec2> sides[] = {{p, right}, {top, both}, {top, p}, {both, right}};
    bool isInside = true;
    for (const auto& [from, to] : sides) {
        const Parts parts = Clip(from, to, 0);
        if (parts.isAnyInside && !parts.isAllInside)
            return CROSSED;
        isInside &= parts.isAnyInside;
    }
    return isInside ? INSIDE : ContainsPoint(p) ? CROSSED : OUTSIDE;
}
