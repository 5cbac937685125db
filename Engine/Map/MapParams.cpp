#include "Engine/Map/MapParams.h"
#include "Base/rtl/Hash.h"
#include "Base/rtl/Log.h"
#include "Engine/Model/MdlTex.h"
#include "Engine/Services/MsChunk.h"
#include "Engine/Terrain/TrnTypes.h"

// The chunk, 41 bytes:
//     u32 0x5943EEEF    u8 2    f32 smaller x, smaller y, larger x, larger y    u32 flags    u32 id[4]

namespace {

constexpr u32 SIGNATURE = 0x5943EEEF;
constexpr u8  VERSION = 2;
constexpr u32 FIRST_LATER_TYPE = 3;
constexpr f32 FARTHEST = 1'000'000;

bool IsSide(f32 from, f32 to) {
    const f32 blocks = (to - from) / TRN_CHUNK;
    return std::fabs(from) <= FARTHEST && std::fabs(to) <= FARTHEST && blocks >= 1 && blocks <= f32(MAP_MAX_BLOCKS) &&
           blocks == std::floor(blocks);
}

} // namespace

MapParams MapParamsFromExtent(const Vec2& extent) {
    const auto side = [](f32 length, f32& from, f32& to) {
        const s32 blocks = s32(length / TRN_CHUNK);
        ASSERT(blocks > 0 && f32(blocks) * TRN_CHUNK == length);
        from = f32(-(blocks / 2)) * TRN_CHUNK;
        to = from + length;
    };
    MapParams params;
    side(extent.x, params.rect.left, params.rect.right);
    side(extent.y, params.rect.top, params.rect.bottom);
    MapParamsSetType(params, FIRST_LATER_TYPE);
    return params;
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
    if (!IsSide(params.rect.left, params.rect.right) || !IsSide(params.rect.top, params.rect.bottom)) {
        LogPrintf(LOG_ERROR, "Map rectangle %g,%g to %g,%g is not made of whole blocks", f64(params.rect.left),
                  f64(params.rect.top), f64(params.rect.right), f64(params.rect.bottom));
        return false;
    }
    MapParamsSetType(params, std::max(1u, params.Type()));
    // Copies of a map under other names are other maps.
    const u32 name = StrHashIW(mapName + 1) << 1 ^ StrHashIW(mapName);
    for (u32& word : params.guid)
        word ^= name;
    out = params;
    return true;
}

void MapParamsSetType(MapParams& params, u32 type) {
    params.flags = (params.flags & 0xFFFFFF) | type << 24;
    if (type >= FIRST_LATER_TYPE)
        params.flags |= MAP_FLAG_LATER_TYPE;
}

void MapParamsSelectMaterials(const MapParams& params) { ModelSetAltMaterials(params.Type() >= FIRST_LATER_TYPE); }

void MapParamsResetMaterials() { ModelSetAltMaterials(false); }
