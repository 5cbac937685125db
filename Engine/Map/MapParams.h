#pragma once
#include "Engine/Services/MapTypes.h"

#include <span>

constexpr u32 MAP_MAX_CHUNKS = 63;                // width and height in chunks of the terrain

MapParams MapParamsFromExtent(const Vec2& extent);
bool MapParamsImport(MapParams& out, const char16_t* mapName, std::span<const u8> data);
void MapParamsSetType(MapParams& params, u32 type);
// Some models have a second set of materials, which is used on maps of type 3 or later.
void MapParamsSelectMaterials(const MapParams& params);
void MapParamsResetMaterials();
