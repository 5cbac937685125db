#include "Base/rtl/Log.h"
#include "Engine/Map/ZnInt.h"
#include "Engine/Services/MsChunk.h"

#include <set>

// The Zones chunk: u32 0x59220320, u32 10 (u8 10 in stripped maps), then these parts, each after its tag:
//     1    u32 count, then definitions {u32 id, layers L, models M    u32 fade band[L]
//          f32 radius[L], radius for smaller plants[L], density[L], scale spread[L]    u8 noise[L]    u32 models[L]
//          f32 weight[M]    u32 ZnPlacementFlags[M]}
//          In stripped maps, a name follows the id. The models' file names are in the chunk's file list (see
//          MapData.cpp), in the order of the definitions.
//     2    u8 count, then u32 files[count] of ground cover, and codes for the sizes of their textures
//     3    u32 count, then zones {u32 definition    u8 seed    f32 water level    u32 corners, then f32 x, y
//          u32 offset of its cells in part 4, or -1    s32 range of its cells[4]}
//          In stripped maps, the water level has 16 bits, and the last two fields are missing.
//     4    the cells that each zone covers (not in stripped maps)
//     255  end

namespace {

constexpr u32 SIGNATURE = 0x59220320, VERSION = 10;
enum Tag : u8 { TAG_DEFINITIONS = 1, TAG_CLUSTERS = 2, TAG_ZONES = 3, TAG_COVER = 4, TAG_END = 255 };
constexpr u32 LAYER_SIZE = 25, MODEL_SIZE = 8;
constexpr size_t MIN_CORNERS = 3, MAX_CORNERS = 100;
constexpr u32 NO_COVER = 0xFFFFFFFF;
constexpr f32 MAX_SPREAD = 0.5f, MAX_RADIUS = 1536;              // the width of the largest cells
constexpr size_t MAX_MODELS = 256;                // of a layer; ZnPlant::modelIndex has 8 bits
constexpr f32 MAX_COORDINATE = 2'000'000;

// The file stores the layers and models of a definition by column: first one value of all layers, then the next value
// of all layers, and so on.
struct DefinitionColumns {
    // These columns have an entry for each layer.
    std::vector<u32> fadeBands;
    std::vector<f32> radii, radiiForSmaller, densities, scaleSpreads;
    std::vector<u8>  noises;
    std::vector<u32> modelCounts;
    // These columns have an entry for each model.
    std::vector<f32> weights;
    std::vector<u32> flags;
};
DefinitionColumns ReadColumns(MsReader& reader, u32 layerCount, u32 modelCount) {
    DefinitionColumns columns;
    columns.fadeBands = reader.GetMany<u32>(layerCount);
    columns.radii = reader.GetMany<f32>(layerCount);
    columns.radiiForSmaller = reader.GetMany<f32>(layerCount);
    columns.densities = reader.GetMany<f32>(layerCount);
    columns.scaleSpreads = reader.GetMany<f32>(layerCount);
    columns.noises = reader.GetMany<u8>(layerCount);
    columns.modelCounts = reader.GetMany<u32>(layerCount);
    columns.weights = reader.GetMany<f32>(modelCount);
    columns.flags = reader.GetMany<u32>(modelCount);
    return columns;
}

// Returns a layer without its models.
ZnLayer MakeLayer(const DefinitionColumns& columns, size_t index, u32 detail) {
    const f32 radius = columns.radii[index], scaleSpread = columns.scaleSpreads[index];
    const u8  noise = columns.noises[index];
    ZnLayer layer;
    layer.level = ZnDefLevelForRadius(radius);
    layer.fadeDistance = ZnDefFadeDistance(layer.level, columns.fadeBands[index], detail);
    layer.radius = radius;
    layer.radiusForSmaller = columns.radiiForSmaller[index];
    layer.density = columns.densities[index];
    layer.scaleSpread = scaleSpread > 0 ? std::min(scaleSpread, MAX_SPREAD) : 0;
    layer.noise = noise < ZN_NOISE_COUNT ? noise : u8(ZN_NOISE_NONE);
    return layer;
}

using Names = std::span<const std::u16string>;

// Adds the models of a layer, at most MAX_MODELS. `first` is the index of the layer's first model in the definition.
// `names` has the names of all models in the definition.
void AddModels(ZnLayer& layer, const DefinitionColumns& columns, Names names, size_t first, size_t count) {
    const size_t end = first + std::min(count, MAX_MODELS);
    for (size_t model = first; model < end; ++model)
        layer.models.push_back({names[model], columns.flags[model], columns.weights[model]});
}

// Reads a definition. The names of its models are the first of `remainingNames`, and are removed from there.
bool ReadDefinition(MsReader& reader, Names& remainingNames, u32 detail, ZnDefinition& definition) {
    const u32 layerCount = reader.Get<u32>(), modelCount = reader.Get<u32>();
    if (reader.HasFailed() || u64(layerCount) * LAYER_SIZE + u64(modelCount) * MODEL_SIZE > reader.BytesLeft() ||
        modelCount > remainingNames.size())
        return false;
    const Names names = remainingNames.first(modelCount);
    remainingNames = remainingNames.subspan(modelCount);
    const DefinitionColumns columns = ReadColumns(reader, layerCount, modelCount);
    size_t firstModel = 0;                        // of the layer
    for (u32 i = 0; i < layerCount; ++i) {
        const size_t layerModelCount = columns.modelCounts[i];
        const bool isValid = layerModelCount <= modelCount - firstModel && std::fabs(columns.radii[i]) <= MAX_RADIUS &&
                             std::isfinite(columns.radiiForSmaller[i]);
        if (!isValid)
            return false;
        ZnLayer& layer = definition.emplace_back(MakeLayer(columns, i, detail));
        AddModels(layer, columns, names, firstModel, layerModelCount);
        firstModel += layerModelCount;
    }
    return firstModel == modelCount;
}

// Returns an empty outline if it is invalid.
std::vector<Vec2> ReadOutline(MsReader& reader) {
    std::vector<Vec2> outline = reader.GetMany<Vec2>(reader.Get<u32>());
    const bool isOnMap = std::all_of(outline.begin(), outline.end(), [](const Vec2& corner) {
        return std::fabs(corner.x) < MAX_COORDINATE && std::fabs(corner.y) < MAX_COORDINATE;
    });
    if (outline.size() > MAX_CORNERS)
        LogPrintf(LOG_ERROR, "Zone vertex count exceeded 100");
    if (outline.size() < MIN_CORNERS || outline.size() > MAX_CORNERS || !isOnMap)
        outline.clear();
    return outline;
}

// Sets which cells the zone covers. `bits` is the part of the file with the cells of all zones, and `offset` the
// position of this zone's cells in it. If the file has no valid data about them, they are computed.
void SetCover(Zone& zone, std::span<const u8> bits, u32 offset, const Rect& mapRect) {
    constexpr s64 maxSize = 1024;                 // in cells; maps are smaller
    constexpr s64 cellsPerByte = 4;               // each has two bits
    const ZnCellRange& range = zone.coverRange;
    const s64 width = s64(range.c1) - range.c0, height = s64(range.r1) - range.r0;
    const bool isRangeValid =
        width >= 0 && height >= 0 && width <= maxSize && height <= maxSize && width % cellsPerByte == 0;
    const size_t byteCount = isRangeValid ? size_t(width * height / cellsPerByte) : 0;
    const bool isInFile = offset != NO_COVER && offset <= bits.size() && byteCount <= bits.size() - offset;
    if (isRangeValid && isInFile)
        zone.coverBits.assign(bits.begin() + offset, bits.begin() + offset + byteCount);
    else
        zone.BuildCover(mapRect);
}

// Reads a zone. Returns null if it is invalid. `coverOffset` receives the position of its cells in the next part.
std::unique_ptr<Zone> ReadZone(MsReader& reader, u32& coverOffset) {
    auto zone = std::make_unique<Zone>();
    zone->definitionId = reader.Get<u32>();
    zone->seed = reader.Get<u8>();
    zone->waterLevel = std::round(reader.Get<f32>());
    std::vector<Vec2> outline = ReadOutline(reader);
    coverOffset = reader.Get<u32>();
    zone->coverRange = reader.Get<ZnCellRange>();
    if (outline.empty() || !std::isfinite(zone->waterLevel))
        return nullptr;
    zone->SetOutline(std::move(outline));
    return zone;
}

// Reads the zones, and then the cells that each of them covers.
bool ReadZones(Zones& zones, MsReader& reader) {
    u32 length;
    MsChunkExpectTag(MAP_BLOATED, reader, TAG_ZONES, &length);
    const u32 count = reader.Get<u32>();
    std::vector<u32> coverOffsets;                // for each zone
    for (u32 i = 0; i < count && !reader.HasFailed(); ++i) {
        u32 coverOffset;
        std::unique_ptr<Zone> zone = ReadZone(reader, coverOffset);
        if (!zone)
            continue;
        const auto definition = zones.definitions.find(zone->definitionId);
        if (definition != zones.definitions.end())
            zone->definition = &definition->second;
        coverOffsets.push_back(coverOffset);
        zones.list.push_back(std::move(zone));
    }

    if (!MsChunkExpectTag(MAP_BLOATED, reader, TAG_COVER, &length))
        return false;
    const std::span<const u8> bits = reader.Take(length);
    for (size_t i = 0; i < zones.list.size(); ++i) {
        Zone& zone = *zones.list[i];
        SetCover(zone, bits, coverOffsets[i], zones.mapRect);
        zones.partition.Update(zone, zone.Bounds());
    }
    return MsChunkExpectTag(MAP_BLOATED, reader, TAG_END);
}

// ---- Converting stripped maps. Each function reads the next part, so they are called in the order of the parts. ----

// Copies the definitions without their names.
void BloatDefinitions(MsReader& reader, TArray<u8>& out) {
    const u32 lengthPosition = MsChunkWriteTag(MAP_BLOATED, TAG_DEFINITIONS, out);
    const u32 count = reader.Get<u32>();
    MsWrite(out, count);
    for (u32 i = 0; i < count && !reader.HasFailed(); ++i) {
        MsWrite(out, reader.Get<u32>());
        reader.GetTextW();
        const u32 layerCount = reader.Get<u32>(), modelCount = reader.Get<u32>();
        MsWrite(out, layerCount);
        MsWrite(out, modelCount);
        out.AddMany(reader.Take(u64(layerCount) * LAYER_SIZE + u64(modelCount) * MODEL_SIZE));
    }
    MsChunkPatchLength(MAP_BLOATED, lengthPosition, out);
}

// Copies a part unchanged. Only for parts that begin with their length even in stripped maps.
void CopyPart(MsReader& reader, u8 tag, TArray<u8>& out) {
    u32 size = 0;
    if (!MsChunkExpectTag(MAP_BLOATED, reader, tag, &size))
        return;
    const u32 lengthPosition = MsChunkWriteTag(MAP_BLOATED, tag, out);
    out.AddMany(reader.Take(size));
    MsChunkPatchLength(MAP_BLOATED, lengthPosition, out);
}

// Zones with an invalid outline are left out.
std::vector<Zone> ReadStrippedZones(MsReader& reader) {
    constexpr f32 waterStep = 50000.0f / 65536, waterLowest = -25000;
    MsChunkExpectTag(MAP_STRIPPED, reader, TAG_ZONES);
    const u32 count = reader.Get<u32>();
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
    return zones;
}

// Writes the zones and the cells that they cover.
void WriteZones(std::vector<Zone>& zones, const Rect& mapRect, TArray<u8>& out) {
    u32 lengthPosition = MsChunkWriteTag(MAP_BLOATED, TAG_ZONES, out);
    MsWrite(out, u32(zones.size()));
    std::vector<u8> cover;
    for (Zone& zone : zones) {
        const u32 coverOffset = u32(cover.size());
        zone.BuildCover(mapRect);
        cover.insert(cover.end(), zone.coverBits.begin(), zone.coverBits.end());
        MsWrite(out, zone.definitionId);
        MsWrite(out, zone.seed);
        MsWrite(out, zone.waterLevel);
        MsWrite(out, u32(zone.outline.size()));
        for (const Vec2& corner : zone.outline)
            MsWrite(out, corner);
        MsWrite(out, coverOffset);
        MsWrite(out, zone.coverRange);
    }
    MsChunkPatchLength(MAP_BLOATED, lengthPosition, out);
    lengthPosition = MsChunkWriteTag(MAP_BLOATED, TAG_COVER, out);
    out.AddMany(cover.data(), cover.size());
    MsChunkPatchLength(MAP_BLOATED, lengthPosition, out);
}

} // namespace

ZonesPtr ZnImport(const Rect& mapRect, std::span<const u8> data, const MapNames& names) {
    ZonesPtr zones = ZnCreate(mapRect);
    MsReader reader(data);
    if (reader.Get<u32>() != SIGNATURE || reader.Get<u32>() != VERSION ||
        !MsChunkExpectTag(MAP_BLOATED, reader, TAG_DEFINITIONS))
        return nullptr;
    Names remainingNames = names;
    const u32 count = reader.Get<u32>();
    for (u32 i = 0; i < count; ++i) {
        const u32 id = reader.Get<u32>();
        const auto [entry, isNew] = zones->definitions.try_emplace(id);
        if (reader.HasFailed() || !isNew || !ReadDefinition(reader, remainingNames, zones->detail, entry->second))
            return nullptr;
    }
    // Skip the ground cover. It is taken from the definitions instead.
    if (!MsChunkSkip(MAP_BLOATED, reader) || !ReadZones(*zones, reader))
        return nullptr;
    return zones;
}

bool ZnBloat(const Rect& mapRect, std::span<const u8> stripped, TArray<u8>& out) {
    MsReader reader(stripped);
    if (reader.Get<u32>() != SIGNATURE || reader.Get<u8>() != VERSION ||
        !MsChunkExpectTag(MAP_STRIPPED, reader, TAG_DEFINITIONS))
        return false;
    MsWrite(out, SIGNATURE);
    MsWrite(out, VERSION);
    BloatDefinitions(reader, out);
    CopyPart(reader, TAG_CLUSTERS, out);
    std::vector<Zone> zones = ReadStrippedZones(reader);
    WriteZones(zones, mapRect, out);
    CopyPart(reader, TAG_END, out);
    return !reader.HasFailed();
}
