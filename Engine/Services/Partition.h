#pragma once
#include "Engine/Services/MapTypes.h"

#include <vector>

// A grid of cells that finds the objects in an area of the ground quickly. Each cell lists the objects that touch it,
// but doesn't own them. Columns count from the smallest x, rows from the largest y.

namespace IPartition {

struct CellRange {                                // columns c0 to c1 - 1, rows r0 to r1 - 1
    u32 c0 = 0, r0 = 0, c1 = 0, r1 = 0;
    bool IsEmpty() const { return c0 >= c1 || r0 >= r1; }
    bool operator==(const CellRange&) const = default;
};

// The base class of all objects in a partition. Remove them before they are destroyed.
struct Member {
    CellRange range;
    s32       mark = -1, secondMark = -1;         // the last query that found the object, for two types of queries
};

enum CellFlags : u32 { CELL_IN_VIEW = 0x1, CELL_IN_REFLECTION = 0x2 };

struct Cell {
    std::vector<Member*> members;
    Rect rect;
    u32  flags = 0;                               // CellFlags, from the last visibility query
};

class CPartition {
public:
    CPartition() = default;
    CPartition(const CPartition&) = delete;
    CPartition& operator=(const CPartition&) = delete;

    // `terrainCells` is the width of a cell in cells of the terrain: 2, 4, 8, 16 or 32. There are at most 255 columns
    // and rows.
    void Init(const Rect& bounds, u32 terrainCells);
    void Clear();

    void Update(Member& member, const Rect& rect);
    void UpdateSquare(Member& member, const Vec2& centre, f32 halfSize) {
        Update(member, {centre.x - halfSize, centre.y - halfSize, centre.x + halfSize, centre.y + halfSize});
    }
    void Remove(Member& member);

    CellRange GetCellRange(const Rect& rect) const;
    // Returns the cells that contain objects. The list is valid until the next query.
    const std::vector<Cell*>& QueryCells(const CellRange& range);
    // Returns the cells within `radius` that are visible directly or in a reflection, and sets their CellFlags. The
    // visibility bits must be for the level that VisibilityLevel returns: its squares are as large as the cells.
    const std::vector<Cell*>& MarkVisibleCells(const Vec2& eye, f32 radius, const MapVisibilityBits& inView,
                                               const MapVisibilityBits& inReflection);
    u32 VisibilityLevel() const { return MathHighBit(m_terrainCells) - 1; }
    // Appends the objects in the cells of the last query, each once.
    template <typename T>
    void GatherObjects(std::vector<T*>& out) {
        ++m_lastMark;
        for (Cell* cell : m_foundCells)
            for (Member* member : cell->members)
                if (member->mark != m_lastMark) {
                    member->mark = m_lastMark;
                    out.push_back(static_cast<T*>(member));
                }
    }
    // Returns a value for `mark` or `secondMark` that no object has yet.
    s32 NextMark() { return ++m_lastMark; }

private:
    Cell& At(u32 column, u32 row) { return m_cells[size_t(row) * m_columns + column]; }

    Rect m_bounds;
    u32  m_terrainCells = 0, m_columns = 0, m_rows = 0;
    f32  m_cellsPerUnit = 0;
    s32  m_lastMark = 0;
    std::vector<Cell>  m_cells;
    std::vector<Cell*> m_foundCells;
};

}  // namespace IPartition
