#include "Engine/Terrain/TrnInt.h"

#include <algorithm>

TrnTerrain::TrnTerrain(const Rect& rect, const TrnCells& cells, u32 flags)
    : map({rect.left, rect.bottom}, cells), hasFloor(flags & MAP_FLAG_GROUND_FLOOR),
      hasDoubleLight(flags & MAP_FLAG_LATER_TYPE), detail(TrnPrefsGet(TRN_PREF_DETAIL)),
      chunks(map.Chunks().c1, map.Chunks().r1) {}

void TrnDestroy(TrnTerrain* terrain) { delete terrain; }

// Creates level ground that has the same light everywhere.
TrnPtr TrnCreateDefault(const Rect& rect, u32 flags) {
    constexpr f32 height = -100, ambient = 0.55f, diffuse = 0.7f;
    constexpr f32 sunAngle = 0.6981317f;          // 40 degrees
    const auto countCells = [](f32 length) {      // whole chunks
        constexpr u32 defaultCells = 64, maxCells = 4096;
        const u32 cells = (MathRoundU(length / TRN_CELL) + TRN_CHUNK_CELLS - 1) / TRN_CHUNK_CELLS * TRN_CHUNK_CELLS;
        ASSERT(cells <= maxCells);
        return cells ? cells : defaultCells;
    };
    const TrnCells cells = {countCells(rect.GetSize().x), countCells(rect.GetSize().y)};
    TrnPtr terrain(new TrnTerrain(rect, cells, flags));
    TrnMap& map = terrain->map;
    const f32 light = std::min(ambient + diffuse * std::sin(sunAngle), 1.0f);
    // The last column and row of vertices stay at height 0, so the ground slopes down to the sea at these two edges.
    TrnRange{0, 0, cells.columns, cells.rows}.ForEach([&](u32 column, u32 row) {
        map.heights.At(column, row) = height;
        map.intensities.At(column, row) = u8(MathRoundU(light * 255));
    });
    map.ComputeHeightRanges();
    return terrain;
}
