#include "Engine/Terrain/TrnInt.h"

#include <algorithm>

TrnTerrain::TrnTerrain(const Rect& rect, const TrnCells& cells, u32 flags)
    : map({rect.left, rect.bottom}, cells), hasFloor(flags & MAP_FLAG_GROUND_FLOOR),
      takesLightTwice(flags & MAP_FLAG_LATER_TYPE), detail(TrnPrefsGet(TRN_PREF_DETAIL)),
      chunks(map.Chunks().c1, map.Chunks().r1) {}

void TrnDestroy(TrnTerrain* terrain) { delete terrain; }

TrnPtr TrnCreateDefault(const Rect& rect, u32 flags) {
    constexpr f32 ground = -100, AMBIENT = 0.55f, DIFFUSE = 0.7f;
    const auto cellsFor = [](f32 length) {
        constexpr u32 withoutSize = 64, most = 4096;
        const u32 cells = (MathRoundU(length / TRN_CELL) + TRN_CHUNK_CELLS - 1) / TRN_CHUNK_CELLS * TRN_CHUNK_CELLS;
        ASSERT(cells <= most);
        return cells ? cells : withoutSize;
    };
    const TrnCells cells = {cellsFor(rect.GetSize().x), cellsFor(rect.GetSize().y)};
    TrnPtr terrain(new TrnTerrain(rect, cells, flags));
    TrnMap& map = terrain->map;
    const f32 light = std::min(AMBIENT + DIFFUSE * std::sin(terrain->texturing.sunAngle), 1.0f);
    TrnRange{0, 0, cells.columns, cells.rows}.ForEach([&](u32 column, u32 row) {
        map.heights.At(column, row) = ground;
        map.intensities.At(column, row) = u8(MathRoundU(light * 255));
    });
    map.ComputeHeightRanges();
    return terrain;
}
