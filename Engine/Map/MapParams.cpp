#include "Engine/Map/MapParams.h"
#include "Base/rtl/Hash.h"
#include "Base/rtl/Log.h"
#include "Engine/Model/MdlTex.h"
#include "Engine/Services/MsChunk.h"
#include "Engine/Terrain/TrnTypes.h"

// The Map Parameters chunk, 41 bytes:
//     u32 0x5943EEEF    u8 2    f32 minimum x, y, maximum x, y    u32 flags    u32 id[4]

namespace {

constexpr u32 SIGNATURE = 0x5943EEEF;
constexpr u8  VERSION = 2;
constexpr u32 FIRST_ALT_MATERIAL_TYPE = 3;        // this and later types use the second set of a model's materials
constexpr f32 MAX_COORDINATE = 1'000'000;

bool IsValidSide(f32 start, f32 end) {
    const f32 chunkCount = (end - start) / TRN_CHUNK;
    return std::fabs(start) <= MAX_COORDINATE && std::fabs(end) <= MAX_COORDINATE && chunkCount >= 1 &&
           chunkCount <= f32(MAP_MAX_CHUNKS) && chunkCount == std::floor(chunkCount);
}

} // namespace

// Returns the parameters of a new map. Its type is FIRST_ALT_MATERIAL_TYPE, and it is centred on the origin. A side
// with an odd number of chunks extends one chunk further towards larger x or y.
MapParams MapParamsFromExtent(const Vec2& extent) {
    const auto setSide = [](f32 length, f32& start, f32& end) {
        const s32 chunkCount = s32(length / TRN_CHUNK);
        ASSERT(chunkCount > 0 && f32(chunkCount) * TRN_CHUNK == length);
        start = f32(-(chunkCount / 2)) * TRN_CHUNK;
        end = start + length;
    };
    MapParams params;
    setSide(extent.x, params.rect.left, params.rect.right);
    setSide(extent.y, params.rect.top, params.rect.bottom);
    MapParamsSetType(params, FIRST_ALT_MATERIAL_TYPE);
    return params;
}

// Combines two hashes, because two names with the same first hash rarely have the same second hash.
static u32 HashMapName(const char16_t* mapName) {
    const u32 firstHash = StrHashIW(mapName), secondHash = StrHashIW(mapName + 1);
    return (secondHash << 1) ^ firstHash;
}

bool MapParamsImport(MapParams& out, const char16_t* mapName, std::span<const u8> data) {
    ASSERT(mapName && *mapName);
    MsReader reader(data);
    if (reader.Get<u32>() != SIGNATURE || reader.Get<u8>() != VERSION)
        return false;
    MapParams params;
    params.rect = reader.Get<Rect>();
    params.flags = reader.Get<u32>();
    params.guid = reader.Get<MapGuid>();
    if (reader.HasFailed())
        return false;
    if (!IsValidSide(params.rect.left, params.rect.right) || !IsValidSide(params.rect.top, params.rect.bottom)) {
        LogPrintf(LOG_ERROR, "Map rectangle %g,%g to %g,%g doesn't consist of whole chunks", f64(params.rect.left),
                  f64(params.rect.top), f64(params.rect.right), f64(params.rect.bottom));
        return false;
    }
    // The types of maps are numbered from 1. Files without a type contain 0, and are treated as type 1.
    constexpr u32 firstType = 1;
    MapParamsSetType(params, std::max(firstType, params.Type()));
    // A copy of a map with another name needs an id of its own, so combine the id with the name.
    const u32 nameHash = HashMapName(mapName);
    for (u32& value : params.guid)
        value ^= nameHash;
    out = params;
    return true;
}

void MapParamsSetType(MapParams& params, u32 type) {
    params.flags = (params.flags & 0xFFFFFF) | type << 24;
    if (type >= FIRST_ALT_MATERIAL_TYPE)
        params.flags |= MAP_FLAG_LATER_TYPE;
}

void MapParamsSelectMaterials(const MapParams& params) {
    ModelSetAltMaterials(params.Type() >= FIRST_ALT_MATERIAL_TYPE);
}

void MapParamsResetMaterials() { ModelSetAltMaterials(false); }
