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

// First moves the rectangle until its centre is on a vertex, then rounds each edge to the nearest vertex. If `step` is
// larger than 1, the range is extended to multiples of it, but leaves out the last column and row of vertices. If
// `step` is 1, the range can include them.
TrnVertexRect TrnQueryVertexRect(const TrnTerrain& terrain, const Rect& rect, u32 step) {
    constexpr f32 maxCells = 1e6f;
    ASSERT(std::has_single_bit(step));
    const TrnMap& map = terrain.map;
    const Vec2 halfSize = rect.GetSize() * 0.5f;
    const auto alignToCell = [](f32 value) { return std::nearbyint(value / TRN_CELL) * TRN_CELL; };
    const auto toIndex = [&](f32 cells) { return cells > 0 ? MathRoundU(std::min(cells, maxCells)) : 0; };
    const Vec2 centre = {alignToCell(rect.left + halfSize.x), alignToCell(rect.top + halfSize.y)};
    const Vec2 low = centre - halfSize, high = centre + halfSize;

    // The centre and the size aren't limited to the ground.
    TrnVertexRect result;
    result.centre = {toIndex(map.ToGrid(centre).x), toIndex(map.ToGrid(centre).y)};
    result.size = {toIndex((alignToCell(high.x) - alignToCell(low.x)) / TRN_CELL) + 1,
                   toIndex((alignToCell(high.y) - alignToCell(low.y)) / TRN_CELL) + 1};

    // Limit the range to the ground.
    const Vec2 first = map.ToGrid({std::max(low.x, map.rect.left), std::min(high.y, map.rect.bottom)});
    const Vec2 last = map.ToGrid({std::min(high.x, map.rect.right), std::max(low.y, map.rect.top)});
    if (!(first.x <= last.x && first.y <= last.y))
        return result;
    const auto roundStart = [&](f32 cells) { return toIndex(cells) / step * step; };
    const auto roundEnd = [&](f32 cells, u32 maximum) {
        return step == 1 ? toIndex(cells) + 1 : std::min((toIndex(cells) + step) / step * step, maximum);
    };
    result.range = {roundStart(first.x), roundStart(first.y), roundEnd(last.x, map.cells.columns),
                    roundEnd(last.y, map.cells.rows)};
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
