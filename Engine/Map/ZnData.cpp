#include "Base/rtl/Log.h"
#include "Engine/Map/ZnInt.h"
#include "Engine/Services/MsChunk.h"

#include <set>

// The Zones chunk: u32 0x59220320, u32 10 (as shipped u8 10), then parts by tag:
//     1    u32 count, then definitions {u32 id, layers L, models M    u32 fade band[L]
//          f32 radius[L], for smaller[L], density[L], scale[L]    u8 noise[L]    u32 models[L]    f32 weight[M]
//          u32 ZnPlacementFlags[M]}; as shipped a name follows the id. The models are the next M files of the
//          chunk's list.
//     2    u8 count, then u32 files[count] of ground cover and codes for the sizes of their textures
//     3    u32 count, then zones {u32 definition    u8 seed    f32 water level    u32 corners, then f32 x, y
//          u32 where its cover begins    s32 range of its cover[4]}; as shipped the water level has 16 bits and the
//          last two are missing
//     4    the cover of all zones (not in shipped maps)
//     255  ends it

namespace {

constexpr u32 SIGNATURE = 0x59220320, VERSION = 10;
enum Tag : u8 { TAG_DEFINITIONS = 1, TAG_CLUSTERS = 2, TAG_ZONES = 3, TAG_COVER = 4, TAG_END = 255 };
constexpr u32 LAYER_SIZE = 25, MODEL_SIZE = 8;
constexpr size_t FEWEST_CORNERS = 3, MOST_CORNERS = 100;
constexpr u32 NO_COVER = 0xFFFFFFFF;
constexpr f32 MOST_SPREAD = 0.5f, MOST_RADIUS = 1536;            // as wide as the largest cells
constexpr size_t MOST_MODELS = 256;               // of a layer that a plant can name

bool ReadDefinition(MsReader& reader, const MapNames& names, size_t& nextName, u32 detail, ZnDefinition& out) {
    const u32 layers = reader.Get<u32>(), models = reader.Get<u32>();
    if (reader.HasFailed() || u64(layers) * LAYER_SIZE + u64(models) * MODEL_SIZE > reader.BytesLeft() ||
        models > names.size() - nextName)
        return false;
    const auto bands = reader.GetMany<u32>(layers);
    const auto radii = reader.GetMany<f32>(layers), radiiForSmaller = reader.GetMany<f32>(layers);
    const auto densities = reader.GetMany<f32>(layers), spreads = reader.GetMany<f32>(layers);
    const auto noises = reader.GetMany<u8>(layers);
    const auto counts = reader.GetMany<u32>(layers);
    const auto weights = reader.GetMany<f32>(models);
    const auto flags = reader.GetMany<u32>(models);
    size_t model = 0;
    for (u32 i = 0; i < layers; ++i) {
        if (counts[i] > models - model || !(std::fabs(radii[i]) <= MOST_RADIUS) || !std::isfinite(radiiForSmaller[i]))
            return false;
        ZnLayer& layer = out.emplace_back();
        layer.level = ZnDefLevelForRadius(radii[i]);
        layer.fadeDistance = ZnDefFadeDistance(layer.level, bands[i], detail);
        layer.radius = radii[i];
        layer.radiusForSmaller = radiiForSmaller[i];
        layer.density = densities[i];
        layer.scaleSpread = spreads[i] > 0 ? std::min(spreads[i], MOST_SPREAD) : 0;
        layer.noise = noises[i] < ZN_NOISES ? noises[i] : u8(ZN_NOISE_NONE);
        for (u32 k = 0; k < counts[i]; ++k, ++model)
            if (k < MOST_MODELS)
                layer.models.push_back({names[nextName + model], flags[model], weights[model]});
    }
    nextName += models;
    return model == models;
}

std::vector<Vec2> ReadOutline(MsReader& reader) {
    std::vector<Vec2> outline = reader.GetMany<Vec2>(reader.Get<u32>());
    const bool isFinite = std::all_of(outline.begin(), outline.end(), [](const Vec2& corner) {
        return std::fabs(corner.x) < 2'000'000 && std::fabs(corner.y) < 2'000'000;
    });
    if (outline.size() > MOST_CORNERS)
        LogPrintf(LOG_ERROR, "Zone vertex count exceeded 100");
    if (outline.size() < FEWEST_CORNERS || outline.size() > MOST_CORNERS || !isFinite)
        outline.clear();
    return outline;
}

bool ReadZones(Zones& zones, MsReader& reader) {
    u32 length;
    MsChunkExpectTag(MAP_BLOATED, reader, TAG_ZONES, &length);
    const u32 count = reader.Get<u32>();
    std::vector<u32> covers;
    for (u32 i = 0; i < count && !reader.HasFailed(); ++i) {
        auto zone = std::make_unique<Zone>();
        zone->definitionId = reader.Get<u32>();
        zone->seed = reader.Get<u8>();
        zone->waterLevel = std::round(reader.Get<f32>());
        std::vector<Vec2> outline = ReadOutline(reader);
        const u32 cover = reader.Get<u32>();
        zone->cover = reader.Get<ZnCellRange>();
        if (outline.empty() || !std::isfinite(zone->waterLevel))
            continue;
        zone->SetOutline(std::move(outline));
        if (const auto at = zones.definitions.find(zone->definitionId); at != zones.definitions.end())
            zone->definition = &at->second;
        covers.push_back(cover);
        zones.list.push_back(std::move(zone));
    }
    if (!MsChunkExpectTag(MAP_BLOATED, reader, TAG_COVER, &length))
        return false;
    const std::span<const u8> bits = reader.Take(length);
    for (size_t i = 0; i < zones.list.size(); ++i) {
        Zone& zone = *zones.list[i];
        const ZnCellRange& r = zone.cover;
        const s64 width = s64(r.c1) - r.c0, height = s64(r.r1) - r.r0;
        constexpr s64 most = 1024;                // cells, more than a map has
        if (covers[i] != NO_COVER && width >= 0 && height >= 0 && width <= most && height <= most && width % 4 == 0 &&
            covers[i] <= bits.size() && u64(width * height / 4) <= bits.size() - covers[i])
            zone.coverBits.assign(bits.begin() + covers[i], bits.begin() + covers[i] + width * height / 4);
        else
            zone.BuildCover(zones.mapRect);
        zones.partition.Update(zone, zone.Bounds());
    }
    return MsChunkExpectTag(MAP_BLOATED, reader, TAG_END);
}

} // namespace

ZonesPtr ZnImport(const Rect& mapRect, std::span<const u8> data, const MapNames& names) {
    ZonesPtr zones = ZnCreate(mapRect);
    MsReader reader(data);
    if (reader.Get<u32>() != SIGNATURE || reader.Get<u32>() != VERSION ||
        !MsChunkExpectTag(MAP_BLOATED, reader, TAG_DEFINITIONS))
        return nullptr;
    size_t nextName = 0;
    const u32 count = reader.Get<u32>();
    for (u32 i = 0; i < count; ++i) {
        const u32 id = reader.Get<u32>();
        const auto [at, isNew] = zones->definitions.try_emplace(id);
        if (reader.HasFailed() || !isNew || !ReadDefinition(reader, names, nextName, zones->detail, at->second))
            return nullptr;
    }
    // Ground cover is found by the definitions that use it.
    if (!MsChunkSkip(MAP_BLOATED, reader) || !ReadZones(*zones, reader))
        return nullptr;
    return zones;
}

bool ZnBloat(const Rect& mapRect, std::span<const u8> stripped, TArray<u8>& out) {
    constexpr f32 waterStep = 50000.0f / 65536, waterLowest = -25000;
    MsReader reader(stripped);
    if (reader.Get<u32>() != SIGNATURE || reader.Get<u8>() != VERSION ||
        !MsChunkExpectTag(MAP_STRIPPED, reader, TAG_DEFINITIONS))
        return false;
    MsWrite(out, SIGNATURE);
    MsWrite(out, VERSION);
    u32 length = MsChunkWriteTag(MAP_BLOATED, TAG_DEFINITIONS, out);
    u32 count = reader.Get<u32>();
    MsWrite(out, count);
    for (u32 i = 0; i < count && !reader.HasFailed(); ++i) {
        MsWrite(out, reader.Get<u32>());
        reader.GetTextW();
        const u32 layers = reader.Get<u32>(), models = reader.Get<u32>();
        MsWrite(out, layers);
        MsWrite(out, models);
        out.AddMany(reader.Take(u64(layers) * LAYER_SIZE + u64(models) * MODEL_SIZE));
    }
    MsChunkPatchLength(MAP_BLOATED, length, out);
    const auto copyPart = [&](u8 tag) {           // these have their lengths in shipped maps too
        u32 size = 0;
        if (!MsChunkExpectTag(MAP_BLOATED, reader, tag, &size))
            return;
        length = MsChunkWriteTag(MAP_BLOATED, tag, out);
        out.AddMany(reader.Take(size));
        MsChunkPatchLength(MAP_BLOATED, length, out);
    };
    copyPart(TAG_CLUSTERS);

    MsChunkExpectTag(MAP_STRIPPED, reader, TAG_ZONES);
    count = reader.Get<u32>();
    std::vector<Zone> zones;
    for (u32 i = 0; i < count && !reader.HasFailed(); ++i) {
        Zone zone;
        zone.definitionId = reader.Get<u32>();
        zone.seed = reader.Get<u8>();
        zone.waterLevel = f32(reader.Get<u16>()) * waterStep + waterLowest;
        if (std::vector<Vec2> outline = ReadOutline(reader); !outline.empty()) {
            zone.SetOutline(std::move(outline));
            zones.push_back(std::move(zone));
        }
    }
    length = MsChunkWriteTag(MAP_BLOATED, TAG_ZONES, out);
    MsWrite(out, u32(zones.size()));
    std::vector<u8> cover;
    for (Zone& zone : zones) {
        zone.BuildCover(mapRect);
        MsWrite(out, zone.definitionId);
        MsWrite(out, zone.seed);
        MsWrite(out, zone.waterLevel);
        MsWrite(out, u32(zone.outline.size()));
        for (const Vec2& corner : zone.outline)
            MsWrite(out, corner);
        MsWrite(out, u32(cover.size()));
        MsWrite(out, zone.cover);
        cover.insert(cover.end(), zone.coverBits.begin(), zone.coverBits.end());
    }
    MsChunkPatchLength(MAP_BLOATED, length, out);
    length = MsChunkWriteTag(MAP_BLOATED, TAG_COVER, out);
    out.AddMany(cover.data(), cover.size());
    MsChunkPatchLength(MAP_BLOATED, length, out);
    copyPart(TAG_END);
    return !reader.HasFailed();
}
