#pragma once
#include "Base/rtl/File.h"

// The continents and their pictures, which are made of tiles.

constexpr u32 WORLD_COUNT = 8;
struct WorldGrid { u32 columns, rows; };
struct WorldRecord {
    u32 continent;
    WorldGrid tiles;                                // the picture, with all details
    WorldGrid bases;                                // the whole picture in small
    u32 tileSize;                                   // texels
    WorldGrid fogs;                                 // of what is not explored
    u32 left, top, right, bottom;                   // of the picture that is used
};
const WorldRecord& ConstWorldGet(u32 world);

// The archive's name of a tile. World 7 has none, and its names are empty.
FileStreamName ConstWorldMapGetTileName(u32 world, u32 column, u32 row);
FileStreamName ConstWorldMapGetBaseName(u32 world, u32 column, u32 row);
FileStreamName ConstWorldMapGetFogName(u32 world, u32 column, u32 row);
