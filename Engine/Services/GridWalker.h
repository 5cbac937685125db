#pragma once
#include "Base/rtl/Math.h"

#include <vector>

// Visits the cells of a grid that a ray crosses, in order. Columns count from the smallest x, rows from the largest y.
//
//     GridWalker walker(bounds, columns, rows);
//     for (bool isInside = walker.StartSegment(from, to); isInside; isInside = walker.Step())
//         Visit(walker.column, walker.row);
class GridWalker {
public:
    GridWalker(const Rect& bounds, u32 columns, u32 rows);

    // These return false if the ray doesn't touch the grid. The length of a direction must be 1 or 0.
    bool StartRay(const Vec2& from, const Vec2& direction, f32 length);
    bool StartSegment(const Vec2& from, const Vec2& to);
    // Starts a ray of unlimited length that stays in the cells that `clip` touches.
    bool StartClipped(const Vec2& from, const Vec2& direction, const Rect& clip);
    bool Step();                                  // false if the ray has ended or left the grid

    Rect CellRect() const;

    u32  column = 0, row = 0;
    Vec2 point;                                   // position where the ray entered the cell
    f32  remaining = 0;                           // length of the ray after `point`

private:
    bool Start();
    bool FindIntersection(const Vec2& edgeStart, const Vec2& edge, f32& distance) const;
    void Advance(f32 length);
    bool AdvanceToEdge(const Vec2& edgeStart, const Vec2& edge);    // moves to where the ray crosses the edge
    bool AdvanceToBorder();                       // moves to where the ray first crosses the border of the grid

    Rect m_bounds;
    u32  m_columns, m_rows;
    f32  m_cellWidth, m_cellHeight;               // of a cell
    Vec2 m_direction;
    bool m_isClipped = false;
    u32  m_firstColumn = 0, m_firstRow = 0, m_endColumn = 0, m_endRow = 0;    // the cells that a clipped ray stays in
};

// The last corner is connected to the first. An empty polygon contains no points.
s32  PolygonWinding(const Vec2& point, const std::vector<Vec2>& polygon);
bool PointInPolygon(const Vec2& point, const std::vector<Vec2>& polygon);
void PolygonBoundingCircle(const std::vector<Vec2>& polygon, Vec2& centre, f32& squaredRadius);
