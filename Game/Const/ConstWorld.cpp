/*
 * Describes the continents' images and finds the archive file of each tile. An image exists in
 * three versions, each with its own grid in the world's record. The public functions pair a
 * version with its grid, and one shared search checks the position and looks for the tile in a
 * list.
 */
#include "Game/Const/ConstWorld.h"

#include <vector>

const WorldRecord& ConstWorldGet(u32 world) {
    // The used part can be smaller than the grid: world 0 has 16 * 512 = 8192 columns of texels,
    // all used, but only 9216 of its 32 * 512 = 16384 rows.
    static constexpr WorldRecord worlds[WORLD_COUNT] = {
        {1, {16, 32}, {4, 8}, 512, {2, 4}, 0, 0, 8192, 9216},   {1, {4, 8}, {1, 2}, 512, {1, 2}, 286, 190, 1536, 1440},
        {2, {16, 12}, {4, 3}, 512, {2, 2}, 0, 0, 6144, 4608},   {0, {4, 8}, {2, 4}, 512, {1, 2}, 416, 256, 1632, 1280},
        {3, {16, 12}, {4, 3}, 512, {2, 2}, 0, 0, 6144, 4608},   {3, {4, 8}, {2, 4}, 512, {1, 2}, 384, 0, 1664, 960},
        {4, {8, 16}, {2, 4}, 512, {2, 4}, 0, 0, 4096, 3072},    {1, {16, 32}, {4, 8}, 512, {2, 4}, 0, 0, 8192, 9216},
    };
    ASSERT(world < WORLD_COUNT);
    return worlds[world];
}

// The versions of a continent's image.
enum TileLevel : u32 { LEVEL_TILES = 1, LEVEL_BASES, LEVEL_FOGS };

// Returns the archive name of a tile, or an empty name if it doesn't exist.
static FileStreamName GetTile(u32 world, TileLevel level, const WorldGrid& grid, u32 column, u32 row) {
    struct Tile { u32 world, level, column, row, file; };
    static const std::vector<Tile> tiles = {
#include "Game/Const/Data/WorldTiles.txt"
    };
    constexpr u32 worldWithoutTiles = 7;
    if (world == worldWithoutTiles)
        return {};                                  // for any column and row, even those that the assertion refuses
    ASSERT(column < grid.columns && row < grid.rows);
    // The list may leave out positions inside the grid; these get an empty name.
    for (const Tile& tile : tiles) {
        if (tile.world == world && tile.level == level && tile.column == column && tile.row == row)
            return FileIdToName(tile.file);
    }
    return {};
}

// The valid positions depend on the version: world 0 has 16 by 32 tiles here, but only 4 by 8
// bases and 2 by 4 fogs.
FileStreamName ConstWorldMapGetTileName(u32 world, u32 column, u32 row) {
    return GetTile(world, LEVEL_TILES, ConstWorldGet(world).tiles, column, row);
}
FileStreamName ConstWorldMapGetBaseName(u32 world, u32 column, u32 row) {
    return GetTile(world, LEVEL_BASES, ConstWorldGet(world).bases, column, row);
}
FileStreamName ConstWorldMapGetFogName(u32 world, u32 column, u32 row) {
    return GetTile(world, LEVEL_FOGS, ConstWorldGet(world).fogs, column, row);
}
