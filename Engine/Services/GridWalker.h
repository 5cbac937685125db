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
    // unlimited length, but only within these cells
    bool StartClipped(const Vec2& from, const Vec2& direction, const Rect& clip);
    bool Step();                                  // false: the ray has ended or left the grid

    Rect CellRect() const;

    u32  column = 0, row = 0;
    Vec2 point;                                   // where the ray entered the cell
    f32  remaining = 0;                           // remaining length of the ray

private:
    bool Start();
    bool Meets(const Vec2& from, const Vec2& edge, f32& away) const;
    void Advance(f32 length);
    bool Cross(const Vec2& from, const Vec2& edge);             // moves to the intersection with that edge

    Rect m_bounds;
    u32  m_columns, m_rows;
    f32  m_width, m_height;                       // of a cell
    Vec2 m_direction;
    bool m_isClipped = false;
    u32  m_c0 = 0, m_r0 = 0, m_c1 = 0, m_r1 = 0;  // the range of cells that it is limited to
};

// The last corner is connected to the first. An empty polygon contains no points.
s32  PolygonWinding(const Vec2& point, const std::vector<Vec2>& polygon);
bool PointInPolygon(const Vec2& point, const std::vector<Vec2>& polygon);
void PolygonBoundingCircle(const std::vector<Vec2>& polygon, Vec2& centre, f32& squaredRadius);
