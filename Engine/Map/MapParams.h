#pragma once
#include "Base/rtl/Math.h"
#include "Engine/Terrain/TrnTypes.h"

#include <array>
#include <span>

// Where a map lies and what it is. Rectangles on the ground have the smaller y in `top`; terrain and all grids over the
// ground count their rows from the larger one.

enum MapFlags : u32 {
    MAP_FLAG_GROUND_FLOOR = 0x1,                  // nothing of the ground lies below height 0
    MAP_FLAG_SHINE = 0x8,                         // the terrain's first texture makes it shine
    MAP_FLAG_LATER_TYPE = 0x20,                   // of type 3 or later
};

using MapGuid = std::array<u32, 4>;

struct MapParams {
    Rect    rect;
    u32     flags = 0;                            // MapFlags; the type is the highest byte
    MapGuid guid{};

    u32 Type() const { return flags >> 24; }
};

constexpr u32 MAP_MAX_BLOCKS = 63;                // of the terrain's chunks, either way

MapParams MapParamsFromExtent(const Vec2& extent);
bool MapParamsImport(MapParams& out, const char16_t* mapName, std::span<const u8> data);
void MapParamsSetType(MapParams& params, u32 type);
// Some models have a second set of materials for the maps of later types.
void MapParamsSelectMaterials(const MapParams& params);
void MapParamsResetMaterials();
