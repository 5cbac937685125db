#pragma once
#include "Engine/Services/MapTypes.h"

#include <span>

constexpr u32 MAP_MAX_BLOCKS = 63;                // of the terrain's chunks, either way

MapParams MapParamsFromExtent(const Vec2& extent);
bool MapParamsImport(MapParams& out, const char16_t* mapName, std::span<const u8> data);
void MapParamsSetType(MapParams& params, u32 type);
// Some models have a second set of materials for the maps of later types.
void MapParamsSelectMaterials(const MapParams& params);
void MapParamsResetMaterials();
