#include "Engine/Map/MapVis.h"

#include <array>
#include <cstring>

namespace {

constexpr f32 SQUARE = 192;                       // units, at level 0
constexpr u32 SETS = 2, LEVELS = 5;
constexpr u32 SIZE = 400;                         // squares either way, at level 0
constexpr s32 BLOCK = 16, BLOCKS_BEFORE = 12;     // the eye stands behind that many blocks of squares

constexpr u32 SizeOf(u32 level) { return SIZE >> level; }
constexpr u32 WordsPerRow(u32 level) { return (SizeOf(level) + 31) / 32; }

struct Grid {
    s32 firstColumn = 0, firstRow = 0;
    std::array<std::vector<u32>, LEVELS> sets[SETS];

    Grid() {
        for (auto& set : sets)
            for (u32 level = 0; level < LEVELS; ++level)
                set[level].assign(size_t(SizeOf(level)) * WordsPerRow(level), 0xFFFFFFFF);
    }
};
Grid& TheGrid() {
    static auto* grid = new Grid;
    return *grid;
}

s32 FirstSquare(f32 fromEdge) { return (s32(fromEdge / SQUARE) / BLOCK - BLOCKS_BEFORE) * BLOCK; }

} // namespace

void MapVisReset() { MapVisMarkAllVisible(); }

void MapVisMarkAllVisible() {
    for (auto& set : TheGrid().sets)
        for (std::vector<u32>& words : set)
            std::fill(words.begin(), words.end(), 0xFFFFFFFF);
}

// For now everything around the eye counts as seen.
MapVisResult MapVisUpdate(const Rect& mapRect, const Vec3& eye, f32) {
    Grid& grid = TheGrid();
    const s32 column = FirstSquare(std::clamp(eye.x, mapRect.left, mapRect.right) - mapRect.left);
    const s32 row = FirstSquare(mapRect.bottom - std::clamp(eye.y, mapRect.top, mapRect.bottom));
    const bool hasMoved = column != grid.firstColumn || row != grid.firstRow;
    grid.firstColumn = column;
    grid.firstRow = row;
    return {hasMoved, true};
}

MapVisibilityBits MapGetVisibilityBits(u32 set, u32 level) {
    ASSERT(set < SETS && level < LEVELS);
    const Grid& grid = TheGrid();
    const u32 size = SizeOf(level);
    return {grid.sets[set][level].data(), size, size, WordsPerRow(level), grid.firstColumn >> level, grid.firstRow >> level};
}
