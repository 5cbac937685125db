#pragma once
#include "Base/rtl/Math.h"

#include <vector>

// Visits the cells of a grid that a ray crosses, in the order in which it enters them. Columns count from the smaller
// x, rows from the larger y.
//
//     GridWalker walker(bounds, columns, rows);
//     for (bool on = walker.StartSegment(from, to); on; on = walker.Step())
//         Look(walker.column, walker.row);
class GridWalker {
public:
    GridWalker(const Rect& bounds, u32 columns, u32 rows);

    // All of them tell whether the ray meets a cell at all. Directions are of length 1 or 0.
    bool StartRay(const Vec2& from, const Vec2& direction, f32 length);
    bool StartSegment(const Vec2& from, const Vec2& to);
    // endless, but only in these cells
    bool StartClipped(const Vec2& from, const Vec2& direction, const Rect& clip);
    bool Step();                                  // false: the ray ends here, or leaves the grid

    Rect CellRect() const;

    u32  column = 0, row = 0;
    Vec2 point;                                   // where the ray entered the cell
    f32  remaining = 0;                           // of its length

private:
    bool Start();
    bool Meets(const Vec2& from, const Vec2& edge, f32& away) const;
    void Advance(f32 length);
    bool Cross(const Vec2& from, const Vec2& edge);             // goes to where it meets that

    Rect m_bounds;
    u32  m_columns, m_rows;
    f32  m_width, m_height;                       // of a cell
    Vec2 m_direction;
    bool m_isClipped = false;
    u32  m_c0 = 0, m_r0 = 0, m_c1 = 0, m_r1 = 0;  // the cells it is clipped to
};

// The last corner is joined to the first. An empty polygon holds no point.
s32  PolygonWinding(const Vec2& point, const std::vector<Vec2>& polygon);
bool PointInPolygon(const Vec2& point, const std::vector<Vec2>& polygon);
void PolygonBoundingCircle(const std::vector<Vec2>& polygon, Vec2& centre, f32& squaredRadius);
