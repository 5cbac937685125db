#include "Engine/Services/GridWalker.h"

#include <algorithm>
#include <limits>

GridWalker::GridWalker(const Rect& bounds, u32 columns, u32 rows)
    : m_bounds(bounds), m_columns(columns), m_rows(rows), m_width(bounds.Width() / f32(columns)),
      m_height(bounds.Height() / f32(rows)) {}

bool GridWalker::StartRay(const Vec2& from, const Vec2& direction, f32 length) {
    point = from;
    m_direction = direction;
    remaining = length;
    return Start();
}

bool GridWalker::StartSegment(const Vec2& from, const Vec2& to) {
    return StartRay(from, Vec2Normalize(to - from), Vec2Length(to - from));
}

bool GridWalker::StartClipped(const Vec2& from, const Vec2& direction, const Rect& clip) {
    const Rect in = {std::max(clip.left, m_bounds.left), std::max(clip.top, m_bounds.top),
                     std::min(clip.right, m_bounds.right), std::min(clip.bottom, m_bounds.bottom)};
    if (!(in.left < in.right && in.top < in.bottom))
        return false;
    m_isClipped = true;
    m_c0 = MathFloorU((in.left - m_bounds.left) / m_width);
    m_r0 = MathFloorU((m_bounds.bottom - in.bottom) / m_height);
    m_c1 = MathCeilU((in.right - m_bounds.left) / m_width);
    m_r1 = MathCeilU((m_bounds.bottom - in.top) / m_height);
    return StartRay(from, direction, std::numeric_limits<f32>::infinity());
}

// How far away the ray meets an edge, if it does within its length. Edges are a point and a vector.
bool GridWalker::Meets(const Vec2& from, const Vec2& edge, f32& away) const {
    f32 alongEdge;
    return MathLineIntersect2d(point, m_direction, from, edge, &away, &alongEdge) && alongEdge >= 0 && alongEdge <= 1 &&
           away >= 0 && away <= remaining;
}

void GridWalker::Advance(f32 length) {
    point += length * m_direction;
    remaining -= length;
}

bool GridWalker::Cross(const Vec2& from, const Vec2& edge) {
    f32 away;
    const bool meets = Meets(from, edge, away);
    if (meets)
        Advance(away);
    return meets;
}

bool GridWalker::Start() {
    const Rect& b = m_bounds;
    if (!(point.x >= b.left && point.y >= b.top && point.x < b.right && point.y < b.bottom)) {
        // Enters where it first meets the border
        if (m_direction == Vec2{})
            return false;
        const Vec2 across = {b.Width(), 0}, up = {0, b.Height()};
        const struct { Vec2 from, edge; } edges[] = {
            {{b.left, b.bottom}, across}, {{b.left, b.top}, across}, {{b.right, b.top}, up}, {{b.left, b.top}, up}};
        f32 nearest = std::numeric_limits<f32>::infinity();
        for (const auto& edge : edges)
            if (f32 away; Meets(edge.from, edge.edge, away))
                nearest = std::min(nearest, away);
        if (!std::isfinite(nearest))
            return false;
        Advance(nearest);
    }
    point = {std::clamp(point.x, b.left, b.right), std::clamp(point.y, b.top, b.bottom)};
    column = std::min(MathFloorU((point.x - b.left) / m_width), m_columns - 1);
    row = std::min(MathFloorU((b.bottom - point.y) / m_height), m_rows - 1);
    return !m_isClipped || (column >= m_c0 && column < m_c1 && row >= m_r0 && row < m_r1);
}

Rect GridWalker::CellRect() const {
    const f32 left = m_bounds.left + f32(column) * m_width, high = m_bounds.bottom - f32(row) * m_height;
    return {left, high - m_height, left + m_width, high};
}

bool GridWalker::Step() {
    const Rect cell = CellRect();
    const Vec2 across = {m_width, 0}, up = {0, m_height};
    // Through a corner it goes up or down first and sideways in the next step. Left of column 0 the number wraps and
    // is no column.
    if (m_direction.y > 0 && Cross({cell.left, cell.bottom}, across))
        --row;
    else if (m_direction.y < 0 && Cross({cell.left, cell.top}, across))
        ++row;
    else if (m_direction.x > 0 && Cross({cell.right, cell.top}, up))
        ++column;
    else if (m_direction.x < 0 && Cross({cell.left, cell.top}, up))
        --column;
    else
        return false;
    if (m_isClipped)
        return column >= m_c0 && column < m_c1 && row >= m_r0 && row < m_r1;
    return column < m_columns && row < m_rows;
}

s32 PolygonWinding(const Vec2& point, const std::vector<Vec2>& polygon) {
    s32 winding = 0;
    for (size_t i = 0; i < polygon.size(); ++i) {
        const Vec2 &a = polygon[i], &b = polygon[i + 1 < polygon.size() ? i + 1 : 0];
        // Within 1 of 0 a point lies on the edge, which then doesn't count.
        const f32 side = (b.x - a.x) * (point.y - a.y) - (point.x - a.x) * (b.y - a.y);
        if (a.y <= point.y && point.y < b.y && side >= 1)
            ++winding;
        else if (a.y > point.y && point.y >= b.y && side <= -1)
            --winding;
    }
    return winding;
}

bool PointInPolygon(const Vec2& point, const std::vector<Vec2>& polygon) { return PolygonWinding(point, polygon) != 0; }

void PolygonBoundingCircle(const std::vector<Vec2>& polygon, Vec2& centre, f32& squaredRadius) {
    ASSERT(!polygon.empty());
    centre = {};
    for (const Vec2& corner : polygon)
        centre += corner;
    centre *= 1 / f32(polygon.size());
    squaredRadius = 0;
    for (const Vec2& corner : polygon)
        squaredRadius = std::max(squaredRadius, Vec2LengthSq(corner - centre));
}
