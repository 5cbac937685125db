#include "Engine/Terrain/TrnMap.h"

#include <algorithm>

TrnMap::TrnMap(const Vec2& corner, const TrnCells& size)
    : cells(size), rect{corner.x, corner.y - TRN_CELL * f32(size.rows), corner.x + TRN_CELL * f32(size.columns),
                        corner.y},
      heights(size.columns + 1, size.rows + 1), textures(size.columns + 1, size.rows + 1),
      intensities(size.columns + 1, size.rows + 1), variations(size.columns / 4, size.rows),
      heightRanges(Chunks().c1, Chunks().r1), shadows(Chunks().c1, Chunks().r1) {}

TrnRange TrnMap::CellsUnder(const Rect& area) const {
    const Vec2 start = ToGrid({std::max(area.left, rect.left), std::min(area.bottom, rect.bottom)});
    const Vec2 end = ToGrid({std::min(area.right, rect.right), std::max(area.top, rect.top)});
    if (!(start.x <= end.x && start.y <= end.y))  // also for NaN
        return {};
    const auto roundUp = [](f32 value, u32 maximum) { return std::min(u32(std::ceil(value)), maximum); };
    return {u32(start.x), u32(start.y), roundUp(end.x, cells.columns), roundUp(end.y, cells.rows)};
}

namespace {

// How much lower the ground is at the four vertices around a vertex: how much larger their z values are. 0 outside the
// map.
struct Drops { f32 left, right, up, down; };
Drops GetDrops(const TrnMap& map, u32 column, u32 row) {
    const f32 height = map.heights.At(column, row);
    const auto dropTo = [&](u32 c, u32 r) { return map.Vertices().Contains(c, r) ? map.heights.At(c, r) - height : 0; };
    return {dropTo(column - 1, row), dropTo(column + 1, row), dropTo(column, row - 1), dropTo(column, row + 1)};
}

} // namespace

Vec3 TrnMap::Normal(u32 column, u32 row) const {
    const Drops drops = GetDrops(*this, column, row);
    return Vec3Normalize({drops.right - drops.left, drops.up - drops.down, -2 * TRN_CELL});
}

void TrnMap::ComputeHeightRanges() {
    Chunks().ForEach([&](u32 chunkColumn, u32 chunkRow) {
        TrnHeightRange range = {INFINITY, -INFINITY};
        TrnChunkToVertices({chunkColumn, chunkRow}).ForEach([&](u32 column, u32 row) {
            range = {std::min(range.highest, heights.At(column, row)), std::max(range.lowest, heights.At(column, row))};
        });
        heightRanges.At(chunkColumn, chunkRow) = range;
    });
}

// Computes the light at each vertex from the angle between the sun and the ground around it.
void TrnMap::ComputeIntensities(f32 sunAngle) {
    const Vec3 lightDirection = {std::cos(sunAngle), 0, std::sin(sunAngle)};
    Vertices().ForEach([&](u32 column, u32 row) {
        const Drops drops = GetDrops(*this, column, row);
        Vec3 downNormal;                          // sum of the downward normals of the four faces around the vertex
        for (f32 x : {drops.left, -drops.right})
            for (f32 y : {drops.up, -drops.down})
                downNormal += Vec3Normalize({x, y, TRN_CELL});
        // The fourth power keeps most slopes bright. Only ground that hardly faces the sun is dark.
        const f32 shade = 1 - std::clamp(Vec3Dot(Vec3Normalize(downNormal), lightDirection), 0.0f, 1.0f);
        intensities.At(column, row) = u8(MathRoundU((1 - shade * shade * shade * shade) * 255));
    });
}
