#include "Engine/Terrain/TrnInt.h"

#include <algorithm>

TrnCells TrnQueryCells(const TrnTerrain& terrain) { return terrain.map.cells; }
TrnRange TrnQueryVertexBounds(const TrnTerrain& terrain) { return terrain.map.Vertices(); }

bool TrnQueryNearestVertex(const TrnTerrain& terrain, const Vec2& point, TrnVertex& vertex) {
    const Vec2 at = terrain.map.ToGrid(point) + Vec2{0.5f, 0.5f};
    const TrnRange all = terrain.map.Vertices();
    if (!(at.x >= 0 && at.y >= 0 && at.x < f32(all.c1) && at.y < f32(all.r1)))
        return false;
    vertex = {u32(at.x), u32(at.y)};
    return true;
}

// The rectangle first moves, with its size, until its centre lies on a vertex; each edge then goes to the nearest one.
// With a step, the range grows outwards to multiples of it, but not beyond the ground.
TrnVertexRect TrnQueryVertexRect(const TrnTerrain& terrain, const Rect& rect, u32 step) {
    constexpr f32 farthest = 1e6f;                // cells
    ASSERT(std::has_single_bit(step));
    const TrnMap& map = terrain.map;
    const Vec2 half = rect.GetSize() * 0.5f;
    const auto toVertex = [](f32 value) { return std::nearbyint(value / TRN_CELL) * TRN_CELL; };
    const auto nearest = [&](f32 cells) { return cells > 0 ? MathRoundU(std::min(cells, farthest)) : 0; };
    const Vec2 centre = {toVertex(rect.left + half.x), toVertex(rect.top + half.y)};
    const Vec2 low = centre - half, high = centre + half;

    TrnVertexRect out;
    out.centre = {nearest(map.ToGrid(centre).x), nearest(map.ToGrid(centre).y)};
    out.size = {nearest((toVertex(high.x) - toVertex(low.x)) / TRN_CELL) + 1,
                nearest((toVertex(high.y) - toVertex(low.y)) / TRN_CELL) + 1};
    const Vec2 first = map.ToGrid({std::max(low.x, map.rect.left), std::min(high.y, map.rect.bottom)});
    const Vec2 last = map.ToGrid({std::min(high.x, map.rect.right), std::max(low.y, map.rect.top)});
    if (!(first.x <= last.x && first.y <= last.y))
        return out;
    const auto downToStep = [&](f32 cells) { return nearest(cells) / step * step; };
    const auto behindStep = [&](f32 cells, u32 most) {
        return step == 1 ? nearest(cells) + 1 : std::min((nearest(cells) + step) / step * step, most);
    };
    out.range = {downToStep(first.x), downToStep(first.y), behindStep(last.x, map.cells.columns),
                 behindStep(last.y, map.cells.rows)};
    return out;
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
