#include "Engine/Services/Partition.h"
#include "Engine/Terrain/TrnTypes.h"

#include <algorithm>

namespace IPartition {

namespace {

constexpr u32 MAX_CELLS = 255;

bool Contains(const CellRange& range, u32 column, u32 row) {
    return column >= range.c0 && column < range.c1 && row >= range.r0 && row < range.r1;
}

template <typename Visit>
void ForEachCell(const CellRange& range, Visit&& visit) {
    for (u32 row = range.r0; row < range.r1; ++row)
        for (u32 column = range.c0; column < range.c1; ++column)
            visit(column, row);
}

} // namespace

// Creates empty cells. Objects that were in the partition are removed from it.
void CPartition::Init(const Rect& bounds, u32 terrainCells) {
    ASSERT(terrainCells >= 2 && terrainCells <= 32 && std::has_single_bit(terrainCells));
    Clear();
    m_bounds = bounds;
    m_terrainCells = terrainCells;
    const f32 cellSize = f32(terrainCells) * TRN_CELL;
    m_cellsPerUnit = 1 / cellSize;
    m_columns = MathRoundU(bounds.Width() * m_cellsPerUnit);
    m_rows = MathRoundU(bounds.Height() * m_cellsPerUnit);
    ASSERT(m_columns <= MAX_CELLS && m_rows <= MAX_CELLS);
    m_cells.assign(size_t(m_columns) * m_rows, {});
    m_foundCells.clear();
    ForEachCell({0, 0, m_columns, m_rows}, [&](u32 column, u32 row) {
        // Rows count from the largest y, which is called `bottom`.
        const f32 left = bounds.left + f32(column) * cellSize, highY = bounds.bottom - f32(row) * cellSize;
        At(column, row).rect = {left, highY - cellSize, left + cellSize, highY};
    });
}

// Resetting the members also clears their marks, which are the numbers of searches. Otherwise, a search in another
// partition could have the same number and skip these objects as already found.
void CPartition::Clear() {
    for (Cell& cell : m_cells) {
        for (Member* member : cell.members)
            *member = {};
        cell.members.clear();
    }
}

CellRange CPartition::GetCellRange(const Rect& rect) const {
    const f32 left = std::max(rect.left, m_bounds.left), right = std::min(rect.right, m_bounds.right);
    const f32 lowY = std::max(rect.top, m_bounds.top), highY = std::min(rect.bottom, m_bounds.bottom);
    if (!(left < right && lowY < highY))
        return {};
    const CellRange range = {
        MathFloorU((left - m_bounds.left) * m_cellsPerUnit), MathFloorU((m_bounds.bottom - highY) * m_cellsPerUnit),
        std::min(MathCeilU((right - m_bounds.left) * m_cellsPerUnit), m_columns),
        std::min(MathCeilU((m_bounds.bottom - lowY) * m_cellsPerUnit), m_rows)};
    // Rounding can leave no cells. All empty ranges must be equal, because Update compares them.
    return range.IsEmpty() ? CellRange{} : range;
}

// Moves an object to the lists of the cells that `rect` touches.
void CPartition::Update(Member& member, const Rect& rect) {
    ASSERT(m_terrainCells);
    const CellRange before = member.range, after = GetCellRange(rect);
    if (before == after)
        return;
    ForEachCell(before, [&](u32 column, u32 row) {
        if (!Contains(after, column, row))
            std::erase(At(column, row).members, &member);
    });
    ForEachCell(after, [&](u32 column, u32 row) {
        if (!Contains(before, column, row))
            At(column, row).members.push_back(&member);
    });
    if (after.IsEmpty())                          // it has left the partition: also clear its marks, as in Clear
        member = {};
    member.range = after;
}

void CPartition::Remove(Member& member) {
    ASSERT(m_terrainCells);
    ForEachCell(member.range, [&](u32 column, u32 row) { std::erase(At(column, row).members, &member); });
    member = {};
}

const std::vector<Cell*>& CPartition::QueryCells(const CellRange& range) {
    ASSERT(m_terrainCells);
    m_foundCells.clear();
    const CellRange clamped = {range.c0, range.r0, std::min(range.c1, m_columns), std::min(range.r1, m_rows)};
    ForEachCell(clamped, [&](u32 column, u32 row) {
        if (Cell& cell = At(column, row); !cell.members.empty())
            m_foundCells.push_back(&cell);
    });
    return m_foundCells;
}

const std::vector<Cell*>& CPartition::MarkVisibleCells(const Vec2& eye, f32 radius, const MapVisibilityBits& inView,
                                                       const MapVisibilityBits& inReflection) {
    const f32 cellSize = f32(m_terrainCells) * TRN_CELL, reach = MathCeilF(radius * m_cellsPerUnit) * cellSize;
    // Include the same number of cells on each side of the camera's cell.
    const f32 cellLeft = m_bounds.left + std::floor((eye.x - m_bounds.left) / cellSize) * cellSize;
    const f32 cellHighY = m_bounds.bottom - std::floor((m_bounds.bottom - eye.y) / cellSize) * cellSize;
    QueryCells(
        GetCellRange({cellLeft - reach, cellHighY - cellSize - reach, cellLeft + cellSize + reach, cellHighY + reach}));
    std::erase_if(m_foundCells, [&](Cell* cell) {
        const size_t index = size_t(cell - m_cells.data());
        const s32 column = s32(index % m_columns), row = s32(index / m_columns);
        cell->flags = (inView.Test(column, row) ? u32(CELL_IN_VIEW) : 0) |
                      (inReflection.Test(column, row) ? u32(CELL_IN_REFLECTION) : 0);
        return !cell->flags;
    });
    return m_foundCells;
}

} // namespace IPartition
