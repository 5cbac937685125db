#pragma once
#include "Base/rtl/File.h"

// The continents and their images, which consist of tiles.

constexpr u32 WORLD_COUNT = 8;
struct WorldGrid { u32 columns, rows; };
struct WorldRecord {
    u32 continent;
    WorldGrid tiles;                                // the full image
    WorldGrid bases;                                // a smaller version of the same image
    u32 tileSize;                                   // texels
    WorldGrid fogs;                                 // for unexplored areas
    u32 left, top, right, bottom;                   // the part of the image that is used
};
const WorldRecord& ConstWorldGet(u32 world);

// Return the archive name of a tile. World 7 has no tiles, so its names are empty.
FileStreamName ConstWorldMapGetTileName(u32 world, u32 column, u32 row);
FileStreamName ConstWorldMapGetBaseName(u32 world, u32 column, u32 row);
FileStreamName ConstWorldMapGetFogName(u32 world, u32 column, u32 row);
