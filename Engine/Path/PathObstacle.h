#pragma once
#include "Engine/Services/MapTypes.h"
#include "Engine/Services/MsChunk.h"

// Plants are too small and too numerous to be cut out of the planes. Characters walk around them instead. These
// obstacles are circles in a coarse grid. A circle belongs to all cells in which a character could touch it.
//
//     u16 columns, rows, circles        for each cell {u8 count, u16 first}        for each circle {f32 x, y, radius}
class PathObstacleGrid {
public:
    static void Write(const Rect& mapRect, std::span<const MapObstacle> obstacles, TArray<u8>& out);
    bool Read(MsReader& reader);

    bool Covers(const Rect& mapRect, const Vec2& point) const;
    f32  Sweep(const Rect& mapRect, const Vec2& start, const Vec2& velocity, f32 radius, const Rect& within,
               MapObstacle& hit) const;           // like MapSweepObstacles
    std::span<const MapObstacle> Circles() const { return m_circles; }

private:
    std::span<const MapObstacle> CirclesInCell(u32 column, u32 row) const;

    struct Cell { u32 count, first; };
    u32 m_columns = 0, m_rows = 0;
    std::vector<Cell> m_cells;
    std::vector<MapObstacle> m_circles;
};
