#include "Engine/Services/GridWalker.h"

#include <algorithm>
#include <array>
#include <limits>

namespace {

bool IsInRange(u32 value, u32 first, u32 end) { return value >= first && value < end; }

struct Edge { Vec2 start, vector; };
std::array<Edge, 4> GetEdges(const Rect& rect) {
    const Vec2 right = {rect.Width(), 0}, up = {0, rect.Height()};
    return {{{{rect.left, rect.bottom}, right},
             {{rect.left, rect.top}, right},
             {{rect.right, rect.top}, up},
             {{rect.left, rect.top}, up}}};
}

} // namespace

GridWalker::GridWalker(const Rect& bounds, u32 columns, u32 rows)
    : m_bounds(bounds), m_columns(columns), m_rows(rows), m_cellWidth(bounds.Width() / f32(columns)),
      m_cellHeight(bounds.Height() / f32(rows)) {}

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
    const Rect visible = {std::max(clip.left, m_bounds.left), std::max(clip.top, m_bounds.top),
                          std::min(clip.right, m_bounds.right), std::min(clip.bottom, m_bounds.bottom)};
    if (!(visible.left < visible.right && visible.top < visible.bottom))
        return false;
    m_isClipped = true;
    m_firstColumn = MathFloorU((visible.left - m_bounds.left) / m_cellWidth);
    m_firstRow = MathFloorU((m_bounds.bottom - visible.bottom) / m_cellHeight);
    m_endColumn = MathCeilU((visible.right - m_bounds.left) / m_cellWidth);
    m_endRow = MathCeilU((m_bounds.bottom - visible.top) / m_cellHeight);
    return StartRay(from, direction, std::numeric_limits<f32>::infinity());
}

// Finds the distance from `point` to where the ray crosses an edge. Returns false if the ray doesn't reach the edge.
// `edge` is the vector from the edge's start to its end.
bool GridWalker::FindIntersection(const Vec2& edgeStart, const Vec2& edge, f32& distance) const {
    f32 alongEdge;
    return MathLineIntersect2d(point, m_direction, edgeStart, edge, &distance, &alongEdge) && alongEdge >= 0 &&
           alongEdge <= 1 && distance >= 0 && distance <= remaining;
}

void GridWalker::Advance(f32 length) {
    point += length * m_direction;
    remaining -= length;
}

bool GridWalker::AdvanceToEdge(const Vec2& edgeStart, const Vec2& edge) {
    f32 distance;
    if (!FindIntersection(edgeStart, edge, distance))
        return false;
    Advance(distance);
    return true;
}

bool GridWalker::AdvanceToBorder() {
    if (m_direction == Vec2{})
        return false;
    f32 nearest = std::numeric_limits<f32>::infinity();
    for (const Edge& edge : GetEdges(m_bounds)) {
        f32 distance;
        if (FindIntersection(edge.start, edge.vector, distance))
            nearest = std::min(nearest, distance);
    }
    if (!std::isfinite(nearest))
        return false;
    Advance(nearest);
    return true;
}

// Finds the first cell of the ray. Returns false if the ray doesn't reach the grid, or if a clipped ray begins outside
// the cells that it has to stay in.
bool GridWalker::Start() {
    const Rect& bounds = m_bounds;
    if (!bounds.Contains(point) && !AdvanceToBorder())
        return false;
    point = {std::clamp(point.x, bounds.left, bounds.right), std::clamp(point.y, bounds.top, bounds.bottom)};
    column = std::min(MathFloorU((point.x - bounds.left) / m_cellWidth), m_columns - 1);
    row = std::min(MathFloorU((bounds.bottom - point.y) / m_cellHeight), m_rows - 1);
    if (!m_isClipped)
        return true;
    return IsInRange(column, m_firstColumn, m_endColumn) && IsInRange(row, m_firstRow, m_endRow);
}

Rect GridWalker::CellRect() const {
    const f32 left = m_bounds.left + f32(column) * m_cellWidth, top = m_bounds.bottom - f32(row) * m_cellHeight;
    return {left, top - m_cellHeight, left + m_cellWidth, top};
}

// Moves to the cell behind the side through which the ray leaves this one.
bool GridWalker::Step() {
    const Rect cell = CellRect();                 // `bottom` is the larger y
    const Vec2 right = {m_cellWidth, 0}, up = {0, m_cellHeight};
    // A ray through a corner changes the row first, and the column in the next step. If the row or column was 0, it
    // wraps around to the largest number, which is outside the grid.
    if (m_direction.y > 0 && AdvanceToEdge({cell.left, cell.bottom}, right))
        --row;
    else if (m_direction.y < 0 && AdvanceToEdge({cell.left, cell.top}, right))
        ++row;
    else if (m_direction.x > 0 && AdvanceToEdge({cell.right, cell.top}, up))
        ++column;
    else if (m_direction.x < 0 && AdvanceToEdge({cell.left, cell.top}, up))
        --column;
    else
        return false;
    if (m_isClipped)
        return IsInRange(column, m_firstColumn, m_endColumn) && IsInRange(row, m_firstRow, m_endRow);
    return column < m_columns && row < m_rows;
}

// Returns how many times the polygon runs counter-clockwise around the point, if y points up. Returns 0 for a point
// outside the polygon.
s32 PolygonWinding(const Vec2& point, const std::vector<Vec2>& polygon) {
    s32 winding = 0;
    for (size_t i = 0; i < polygon.size(); ++i) {
        const Vec2 &a = polygon[i], &b = polygon[i + 1 < polygon.size() ? i + 1 : 0];
        // Ignore an edge if the point is on it: `side` is then between -1 and 1.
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
