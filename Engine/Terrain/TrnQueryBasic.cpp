#include "Engine/Terrain/TrnInt.h"

#include <algorithm>

TrnCells TrnQueryCells(const TrnTerrain& terrain) { return terrain.map.cells; }
TrnRange TrnQueryVertexBounds(const TrnTerrain& terrain) { return terrain.map.Vertices(); }

bool TrnQueryNearestVertex(const TrnTerrain& terrain, const Vec2& point, TrnVertex& vertex) {
    const Vec2 rounded = terrain.map.ToGrid(point) + Vec2{0.5f, 0.5f};
    const TrnRange vertices = terrain.map.Vertices();
    if (!(rounded.x >= 0 && rounded.y >= 0 && rounded.x < f32(vertices.c1) && rounded.y < f32(vertices.r1)))
        return false;
    vertex = {u32(rounded.x), u32(rounded.y)};
    return true;
}

// Rounds a distance in cells to the nearest column or row.
static u32 ToIndex(f32 cells) {
    constexpr f32 maxCells = 1e6f;
    return cells > 0 ? MathRoundU(std::min(cells, maxCells)) : 0;
}

// Returns the range of vertices between two corners, which are rounded to the nearest vertices. If `step` is larger
// than 1, the range is extended to whole squares of `step` x `step` cells. It then leaves out the last column and row
// of the map's vertices, because no square begins there.
static TrnRange GetVertexRange(const TrnMap& map, const Vec2& low, const Vec2& high, u32 step) {
    // Rows are counted from the largest y.
    const Vec2 first = map.ToGrid({std::max(low.x, map.rect.left), std::min(high.y, map.rect.bottom)});
    const Vec2 last = map.ToGrid({std::min(high.x, map.rect.right), std::max(low.y, map.rect.top)});
    if (!(first.x <= last.x && first.y <= last.y))
        return {};
    const TrnRange vertices = {ToIndex(first.x), ToIndex(first.y), ToIndex(last.x) + 1, ToIndex(last.y) + 1};
    if (step == 1)
        return vertices;
    // Extend the range to whole squares.
    const auto roundDown = [&](u32 index) { return index / step * step; };
    const auto roundUp = [&](u32 index) { return (index + step - 1) / step * step; };
    return {roundDown(vertices.c0), roundDown(vertices.r0), std::min(roundUp(vertices.c1), map.cells.columns),
            std::min(roundUp(vertices.r1), map.cells.rows)};
}

// First moves the rectangle until its centre is on a vertex, then rounds each edge to the nearest vertex.
TrnVertexRect TrnQueryVertexRect(const TrnTerrain& terrain, const Rect& rect, u32 step) {
    ASSERT(std::has_single_bit(step));
    const TrnMap& map = terrain.map;
    const Vec2 halfSize = rect.GetSize() * 0.5f;
    const auto alignToCell = [](f32 value) { return std::nearbyint(value / TRN_CELL) * TRN_CELL; };
    const Vec2 centre = {alignToCell(rect.left + halfSize.x), alignToCell(rect.top + halfSize.y)};
    const Vec2 low = centre - halfSize, high = centre + halfSize;

    // The centre and the size aren't limited to the ground.
    TrnVertexRect result;
    result.centre = {ToIndex(map.ToGrid(centre).x), ToIndex(map.ToGrid(centre).y)};
    result.size = {ToIndex((alignToCell(high.x) - alignToCell(low.x)) / TRN_CELL) + 1,
                   ToIndex((alignToCell(high.y) - alignToCell(low.y)) / TRN_CELL) + 1};
    result.range = GetVertexRange(map, low, high, step);
    return result;
}

f32 TrnHeightAt(const TrnTerrain& terrain, u32 column, u32 row) {
    ASSERT(terrain.map.Vertices().Contains(column, row));
    return terrain.map.heights.At(column, row);
}

TrnGridView<f32> TrnMapHeightRange(const TrnTerrain& terrain, const TrnRange& vertices) {
    ASSERT(vertices.c1 <= terrain.map.Vertices().c1 && vertices.r1 <= terrain.map.Vertices().r1);
    return terrain.map.heights.View(vertices);
}

TrnGridView<u8> TrnMapTextureRange(const TrnTerrain& terrain, const TrnRange& vertices) {
    ASSERT(vertices.c1 <= terrain.map.Vertices().c1 && vertices.r1 <= terrain.map.Vertices().r1);
    return terrain.map.textures.View(vertices);
}

u32 TrnMapSurfaceKindAt(const TrnTerrain& terrain, u32 column, u32 row) {
    ASSERT(terrain.map.Vertices().Contains(column, row));
    return terrain.map.surfaceKinds[terrain.map.textures.At(column, row)];
}

std::span<const u8> TrnMapGetSurfaceKinds(const TrnTerrain& terrain) { return terrain.map.surfaceKinds; }
