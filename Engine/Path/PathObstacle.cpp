/*
 * Builds, loads and queries a grid that lists, for each square cell of a map, the circles a
 * character there could touch. Write sorts the obstacles into cells and stores them in the layout
 * that Read expects. Covers then tests just the cell that holds a point, and Sweep follows a
 * movement from cell to cell. Neighbouring cells needn't be searched, because a circle is stored
 * again for each cell it can affect.
 */
#include "Engine/Path/PathObstacle.h"
#include "Base/rtl/Log.h"
#include "Engine/Services/GridWalker.h"
#include "Engine/Terrain/TrnTypes.h"

#include <algorithm>

namespace {

// The file holds the number of cells but not their size, so Write and the queries must agree on
// this value.
constexpr f32 CELL = 1024;

struct ObstacleCells {
    u32 columns, rows;
    std::vector<std::vector<MapObstacle>> cells;  // row after row
    size_t total = 0;                             // number of obstacles in all cells
};

// Returns the cells in which a character could touch an obstacle.
TrnRange GetTouchedCells(const Rect& mapRect, const MapObstacle& obstacle) {
    constexpr f32 maxCharacterRadius = 100;
    const Vec2 mapSize = mapRect.GetSize();
    const f32 reach = obstacle.radius + maxCharacterRadius;
    const Vec2 centre = {obstacle.centre.x - mapRect.left, mapRect.bottom - obstacle.centre.y};
    const Rect box = {std::max(centre.x - reach, 0.0f), std::max(centre.y - reach, 0.0f),
                      std::min(centre.x + reach, mapSize.x), std::min(centre.y + reach, mapSize.y)};
    // The test is negated so that NaN also gives the empty range, as does a box wholly outside the
    // map.
    if (!(obstacle.radius > 0 && box.left < box.right && box.top < box.bottom))
        return {};
    // The end column and row are exclusive. With radius 50 and centre.x 1000, the box spans 850 to
    // 1150, which gives columns 0 and 1.
    return {u32(box.left / CELL), u32(box.top / CELL), MathCeilU(box.right / CELL), MathCeilU(box.bottom / CELL)};
}

// Adds each obstacle to the cells in which a character could touch it. Leaves out those that don't fit into the file.
ObstacleCells SortIntoCells(const Rect& mapRect, std::span<const MapObstacle> obstacles) {
    constexpr size_t maxInCell = 0xFF, maxTotal = 0xFFFF;
    const Vec2 mapSize = mapRect.GetSize();
    ObstacleCells result = {.columns = MathCeilU(mapSize.x / CELL), .rows = MathCeilU(mapSize.y / CELL), .cells = {}};
    result.cells.resize(size_t(result.columns) * result.rows);
    size_t droppedCount = 0;
    for (const MapObstacle& obstacle : obstacles)
        GetTouchedCells(mapRect, obstacle).ForEach([&](u32 column, u32 row) {
            std::vector<MapObstacle>& cell = result.cells[row * result.columns + column];
            // Write stores a cell's count in one byte and the total in two, so larger numbers
            // would be cut off.
            if (cell.size() < maxInCell && result.total < maxTotal) {
                cell.push_back(obstacle);
                ++result.total;
            } else {
                ++droppedCount;
            }
        });
    if (droppedCount)
        LogPrintf(LOG_ERROR, "Path: too many obstacles; %u of them are ignored", u32(droppedCount));
    return result;
}

} // namespace

void PathObstacleGrid::Write(const Rect& mapRect, std::span<const MapObstacle> obstacles, TArray<u8>& out) {
    const auto [columns, rows, cells, total] = SortIntoCells(mapRect, obstacles);
    for (size_t count : {size_t(columns), size_t(rows), total})
        MsWrite(out, u16(count));
    // Cells with 3, 0 and 2 obstacles get the first indices 0, 3 and 3.
    size_t first = 0;
    for (const auto& cell : cells) {
        MsWrite(out, u8(cell.size()));
        MsWrite(out, u16(first));
        first += cell.size();
    }
    for (const auto& cell : cells)
        for (const MapObstacle& obstacle : cell)
            MsWrite(out, obstacle);
}

// Returns false if a cell refers to circles that don't exist, or if a circle is invalid.
bool PathObstacleGrid::Read(MsReader& reader) {
    m_columns = reader.Get<u16>();
    m_rows = reader.Get<u16>();
    const u32 circleCount = reader.Get<u16>();
    for (u32 i = 0; i < m_columns * m_rows; ++i) {
        const Cell cell = {reader.Get<u8>(), reader.Get<u16>()};
        // With 10 circles, first 8 and count 3 are rejected, but first 10 and count 0 are valid.
        if (reader.HasFailed() || cell.first + cell.count > circleCount)
            return false;
        m_cells.push_back(cell);
    }
    m_circles = reader.GetMany<MapObstacle>(circleCount);
    return !reader.HasFailed() && std::ranges::all_of(m_circles, [](const MapObstacle& circle) {
        // Huge values whose squares overflow make the sum infinite, so they are rejected like NaN.
        return circle.radius >= 0 && std::isfinite(Vec2LengthSq(circle.centre) + circle.radius * circle.radius);
    });
}

std::span<const MapObstacle> PathObstacleGrid::CirclesInCell(u32 column, u32 row) const {
    // The grid's size comes from the file, but callers derive the indices from the map's
    // rectangle, so the two may differ.
    if (column >= m_columns || row >= m_rows)
        return {};
    const Cell& cell = m_cells[size_t(row) * m_columns + column];
    return Circles().subspan(cell.first, cell.count);
}

bool PathObstacleGrid::Covers(const Rect& mapRect, const Vec2& p) const {
    if (!(p.x > mapRect.left && p.x < mapRect.right && p.y > mapRect.top && p.y < mapRect.bottom))
        return false;
    const u32 column = u32((p.x - mapRect.left) / CELL), row = u32((mapRect.bottom - p.y) / CELL);
    return std::ranges::any_of(CirclesInCell(column, row), [&](const MapObstacle& circle) {
        return Vec2LengthSq(circle.centre - p) < circle.radius * circle.radius;
    });
}

// Returns the time until a character of this radius touches a circle, or INFINITY. Velocity is the
// distance per unit of time, and the result can exceed 1. A radius above the 100 that
// GetTouchedCells allows for could miss circles.
f32 PathObstacleGrid::Sweep(const Rect& mapRect, const Vec2& start, const Vec2& velocity, f32 radius,
                            const Rect& within, MapObstacle& hit) const {
    hit = {{INFINITY, INFINITY}, 0};
    f32 hitTime = INFINITY;
    const f32 speedSq = Vec2LengthSq(velocity);
    if (m_circles.empty() || !(speedSq > 0) || !std::isfinite(speedSq + Vec2LengthSq(start)))
        return hitTime;
    GridWalker walker(mapRect, MathCeilU(mapRect.GetSize().x / CELL), MathCeilU(mapRect.GetSize().y / CELL));
    for (bool isInside = walker.StartClipped(start, Vec2Normalize(velocity), within); isInside && hitTime == INFINITY;
         isInside = walker.Step())
        for (const MapObstacle& circle : CirclesInCell(walker.column, walker.row)) {
            // Solve |start + velocity * time - circle.centre| = reach for the time.
            const Vec2 toCentre = circle.centre - start;
            const f32 dot = Vec2Dot(toCentre, velocity), reach = radius + circle.radius;
            const f32 constant = Vec2LengthSq(toCentre) - reach * reach;              // negative if they touch already
            const f32 discriminant = dot * dot - speedSq * constant;
            // Moving away from a circle is possible even while touching it, and merely grazing one
            // isn't a hit.
            if (dot <= 0 || discriminant <= 0)    // the circle is behind the start or beside the line
                continue;
            // For a circle 500 straight ahead, reach 100 and speed 200, this is (100000 - 20000) /
            // 40000 = 2. If they overlap already, the root would be negative, so the time is 0.
            const f32 time = constant < 0 ? 0 : (dot - std::sqrt(discriminant)) / speedSq;
            if (time < hitTime) {
                hitTime = time;
                hit = circle;
            }
        }
    return hitTime;
}
