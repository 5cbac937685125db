#include "Engine/Map/MapData.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Riff.h"
#include "Engine/Map/MapPath.h"
#include "Engine/Services/MsChunk.h"

// The id of a chunk is its type, with the variant in the highest four bits. Bit 24 marks the list of the files that the
// chunk of that type refers to.

namespace {

constexpr u32 VARIANT_SHIFT = 28, FILE_LIST = 0x01000000;
constexpr u32 CONTAINER_VERSION = 3, OLD_CONTAINER_VERSION = 1;
const char* const VARIANTS[] = {"Raw", "Stripped", "Bloated"};

struct Chunk {
    const char16_t* mapName;
    std::span<const u8> data;
    const MapNames& files;
    MsProgress& progress;
};

// `create` makes the layer of a map without that chunk; a chunk without it has to be there. A layer that can't be
// bloated is copied as it is.
struct MapChunkDesc {
    u32 type;
    const char* name;
    void (*create)(MapRecord& map);
    bool (*import)(MapRecord& map, const Chunk& chunk);
    MapBloat (*bloat)(MapRecord& context, const Chunk& chunk, TArray<u8>& out);
    bool isReadByOthers;                          // while a map is bloated, later chunks ask this layer
};

bool MapHeaderRead(std::span<const u8> data) {
    constexpr u32 SIGNATURE = 0x39871124, VERSION = 3;
    MsReader reader(data);
    const u32 signature = reader.Get<u32>(), version = reader.Get<u32>();
    if (reader.HasFailed() || signature != SIGNATURE)
        return false;
    if (version != VERSION)
        LogPrintf(LOG_ERROR, "Map incorrect header version (found %u, expected %u)", version, VERSION);
    return version == VERSION;
}

template <auto Layer>
void Create(MapRecord& map) {
    map.*Layer = std::make_unique<typename std::remove_reference_t<decltype(map.*Layer)>::element_type>();
}
template <auto Layer>
bool Import(MapRecord& map, const Chunk& chunk) {
    Create<Layer>(map);
    return (map.*Layer)->Import(chunk.data);
}

template <auto Layer>
bool ImportWithFiles(MapRecord& map, const Chunk& chunk) {
    Create<Layer>(map);
    return (map.*Layer)->Import(chunk.data, chunk.files);
}

MapBloat Result(bool isGood) { return isGood ? MapBloat::Done : MapBloat::Failed; }

void Nothing(MapRecord&) {}

const MapChunkDesc CHUNKS[] = {
    {0, "Header", nullptr, [](MapRecord&, const Chunk& chunk) { return MapHeaderRead(chunk.data); }, nullptr, false},
    {12, "Map Parameters", Nothing,
     [](MapRecord& map, const Chunk& chunk) { return MapParamsImport(map.params, chunk.mapName, chunk.data); },
     [](MapRecord& map, const Chunk& chunk, TArray<u8>& out) {
         out.AddMany(chunk.data);
         return Result(MapParamsImport(map.params, u"FILT", chunk.data));
     },
     false},
    {4, "Props", [](MapRecord& map) { map.props = PropsCreate(map.params.rect); },
     [](MapRecord& map, const Chunk& chunk) {
         map.props = PropsImport(map.params.rect, chunk.data, chunk.files, false);
         return map.props != nullptr;
     },
     [](MapRecord& map, const Chunk& chunk, TArray<u8>& out) {
         bool isComplete = true;
         if (!PropsBloat(chunk.data, chunk.files, chunk.progress, out, isComplete))
             return MapBloat::Failed;
         map.props = PropsImport(map.params.rect, {out.Data(), out.Count()}, chunk.files, true);
         return !map.props ? MapBloat::Failed : isComplete ? MapBloat::Done : MapBloat::Passing;
     },
     true},
    {3, "Zones", [](MapRecord& map) { map.zones = ZnCreate(map.params.rect); },
     [](MapRecord& map, const Chunk& chunk) {
         map.zones = ZnImport(map.params.rect, chunk.data, chunk.files);
         return map.zones != nullptr;
     },
     [](MapRecord& map, const Chunk& chunk, TArray<u8>& out) {
         if (ZnBloat(map.params.rect, chunk.data, out))
             map.zones = ZnImport(map.params.rect, {out.Data(), out.Count()}, chunk.files);
         return Result(map.zones != nullptr);
     },
     true},
    // Only the work on where one can walk reads the outlines.
    {14, "Collision", Create<&MapRecord::collision>,
     [](MapRecord& map, const Chunk&) { return Create<&MapRecord::collision>(map), true; },
     [](MapRecord& map, const Chunk& chunk, TArray<u8>& out) {
         out.AddMany(chunk.data);
         return Result(Import<&MapRecord::collision>(map, chunk));
     },
     true},
    {19, "CubeMap", Create<&MapRecord::cubeMap>, Import<&MapRecord::cubeMap>, nullptr, false},
    {2, "Terrain", [](MapRecord& map) { map.terrain = TrnCreateDefault(map.params.rect, map.params.flags); },
     [](MapRecord& map, const Chunk& chunk) {
         map.terrain = TrnImport(map.params.rect, map.params.flags, chunk.data, chunk.files, chunk.progress);
         return map.terrain != nullptr;
     },
     [](MapRecord& map, const Chunk& chunk, TArray<u8>& out) {
         if (!TrnDataBloat(map.params.rect, chunk.data, chunk.progress, out))
             return MapBloat::Failed;
         map.terrain = TrnImport(map.params.rect, map.params.flags, {out.Data(), out.Count()}, chunk.files,
                                 chunk.progress);
         return Result(map.terrain != nullptr);
     },
     true},
    {7, "Mission", Nothing, [](MapRecord& map, const Chunk& chunk) { return map.mission.Import(chunk.data); }, nullptr,
     false},
    {6, "Water", Create<&MapRecord::water>, ImportWithFiles<&MapRecord::water>, nullptr, false},
    {8, "Path", [](MapRecord& map) { map.path = PathCreate(map.params.guid); },
     [](MapRecord& map, const Chunk& chunk) {
         map.path = PathImport(map.params.guid, chunk.data, chunk.progress);
         return map.path != nullptr;
     },
     [](MapRecord& map, const Chunk& chunk, TArray<u8>& out) {
         return !PathBloat(map, chunk.data, chunk.progress, out) ? MapBloat::Failed
                : ZnIsComplete(*map.zones)                       ? MapBloat::Done
                                                                 : MapBloat::Passing;
     },
     false},
    {9, "Environment", [](MapRecord& map) { map.env = EnvCreateDefault(map.params.rect); },
     [](MapRecord& map, const Chunk& chunk) {
         map.env = EnvImport(map.params.rect, chunk.data, chunk.files, map.terrain.get());
         return map.env != nullptr;
     },
     nullptr, false},
    {10, "Locations", Create<&MapRecord::locations>, Import<&MapRecord::locations>,
     [](MapRecord&, const Chunk& chunk, TArray<u8>& out) { return Result(LocBloat(chunk.data, out)); }, false},
    {15, "Light", Create<&MapRecord::lights>, Import<&MapRecord::lights>, nullptr, false},
    {16, "Shore", Create<&MapRecord::shore>, ImportWithFiles<&MapRecord::shore>, nullptr, false},
    {17, "Sight", Create<&MapRecord::sight>, Import<&MapRecord::sight>,
     [](MapRecord& map, const Chunk& chunk, TArray<u8>& out) {
         std::vector<PropSummary> things;
         std::vector<ZnPlacement> plants;
         PropsGetSummaries(*map.props, things);
         constexpr u32 smallestLevel = 1;
         ZnCollectInstances(*map.zones, *map.terrain, smallestLevel, true, plants);
         for (const ZnPlacement& plant : plants)
             things.push_back({plant.file, plant.position, plant.forward, plant.up, plant.scale, u32(-1), 0});
         bool isComplete = ZnIsComplete(*map.zones);
         return !StBloat(map.params.rect, chunk.data, things, out, isComplete) ? MapBloat::Failed
                : isComplete                                                   ? MapBloat::Done
                                                                               : MapBloat::Passing;
     },
     false},
    {18, "Sound", Create<&MapRecord::sound>, ImportWithFiles<&MapRecord::sound>, nullptr, false},
    // Without it more is drawn, but nothing is wrong.
    {20, "VisData", Nothing,
     [](MapRecord& map, const Chunk& chunk) {
         map.visData = std::make_unique<MapVisData>();
         if (!map.visData->Import(map.params.rect, chunk.data))
             map.visData.reset();
         return true;
     },
     nullptr, false},
    {21, "Occluders", Create<&MapRecord::occluders>, Import<&MapRecord::occluders>, nullptr, false},
};

void MapDataReportChunk(const char16_t* mapName, const char* problem, const MapChunkDesc& chunk, u32 variant,
                        const char* part) {
    LogPrintf(LOG_ERROR, "Map '%s' %s chunk '%s %s %s'", FileNameForLog(mapName).c_str(), problem, chunk.name,
              VARIANTS[variant], part);
}

bool MapDataCheckType(const char16_t* mapName, u32 version) {
    const bool isGood = version == CONTAINER_VERSION || version == OLD_CONTAINER_VERSION;
    if (!isGood)
        LogPrintf(LOG_ERROR, "Map '%s' is not a valid riff type", FileNameForLog(mapName).c_str());
    return isGood;
}

// A chunk of a container, locked for as long as this lives
struct Locked {
    Locked(HRiff riff, u32 chunk) : container(riff), id(chunk) {
        u32 size = 0;
        if (const u8* bytes = RiffLockChunk(riff, id, &size))
            data = {bytes, size};
    }
    ~Locked() {
        if (!data.empty())
            RiffUnlockChunk(container, id);
    }
    Locked(const Locked&) = delete;
    Locked& operator=(const Locked&) = delete;

    HRiff container;
    u32 id;
    std::span<const u8> data;
};

enum class Found { Nothing, Corrupt, Something };
// Reads the chunk's list of files, if there is one.
Found ReadFiles(HRiff riff, const char16_t* mapName, const MapChunkDesc& desc, u32 variant, MapNames& files) {
    const Locked list(riff, desc.type | FILE_LIST | variant << VARIANT_SHIFT);
    if (list.data.empty())
        return Found::Nothing;
    if (MapPathRead(list.data, files))
        return Found::Something;
    MapDataReportChunk(mapName, "corrupt", desc, variant, "Dependencies");
    return Found::Corrupt;
}

} // namespace

std::unique_ptr<MapRecord> MapDataCreateDefault(const Vec2& extent, MsProgress& progress) {
    auto map = std::make_unique<MapRecord>();
    map->params = MapParamsFromExtent(extent);
    for (const MapChunkDesc& desc : CHUNKS) {
        MsProgress::Step share(progress, 1.0f / std::size(CHUNKS));
        if (desc.create)
            desc.create(*map);
    }
    return map;
}

std::unique_ptr<MapRecord> MapDataLoad(const char16_t* name, std::span<const u8> file, MsProgress& progress) {
    if (!MapDataCheckType(name, RiffGetVersion(u32(file.size()), file.data())))
        return nullptr;
    const HandlePtr<HRiff> riff(RiffOpen(RiffInPlace, u32(file.size()), file.data()));
    auto map = std::make_unique<MapRecord>();
    map->params = MapParamsFromExtent(MAP_DEFAULT_EXTENT);
    for (const MapChunkDesc& desc : CHUNKS) {
        MsProgress::Step share(progress, 1.0f / std::size(CHUNKS));
        MapNames files;
        const Found found = ReadFiles(riff.get(), name, desc, MAP_BLOATED, files);
        if (found == Found::Corrupt)
            return nullptr;
        const Locked chunk(riff.get(), desc.type | MAP_BLOATED << VARIANT_SHIFT);
        if (!chunk.data.empty() || found == Found::Something) {
            if (!desc.import(*map, {name, chunk.data, files, progress})) {
                MapDataReportChunk(name, "corrupt", desc, MAP_BLOATED, "Data");
                return nullptr;
            }
        } else if (desc.create) {
            desc.create(*map);
        } else {
            MapDataReportChunk(name, "missing", desc, MAP_BLOATED, "Data");
            return nullptr;
        }
    }
    return map;
}

MapBloat MapDataBloat(const char16_t* name, std::span<const u8> file, MsProgress& progress, TArray<u8>& out) {
    if (!MapDataCheckType(name, RiffGetVersion(u32(file.size()), file.data())))
        return MapBloat::Failed;
    const HandlePtr<HRiff> from(RiffOpen(RiffInPlace, u32(file.size()), file.data()));
    const HandlePtr<HRiff> to(RiffCreate(CONTAINER_VERSION));
    MapRecord context;                            // as far as later chunks need it
    context.params = MapParamsFromExtent(MAP_DEFAULT_EXTENT);
    MapBloat result = MapBloat::Done;
    for (const MapChunkDesc& desc : CHUNKS) {
        MsProgress::Step share(progress, 1.0f / std::size(CHUNKS));
        MapNames files;
        const Found found = ReadFiles(from.get(), name, desc, MAP_STRIPPED, files);
        if (found == Found::Corrupt)
            return MapBloat::Failed;
        const Locked chunk(from.get(), desc.type | MAP_STRIPPED << VARIANT_SHIFT);
        if (chunk.data.empty() && found == Found::Nothing) {
            if (!desc.create) {
                MapDataReportChunk(name, "missing", desc, MAP_STRIPPED, "Data");
                return MapBloat::Failed;
            }
            if (desc.isReadByOthers)
                desc.create(context);
            continue;
        }
        const u32 id = desc.type | MAP_BLOATED << VARIANT_SHIFT;
        TArray<u8>& body = RiffBeginChunkWrite(to.get(), id);
        const Chunk source = {name, chunk.data, files, progress};
        const MapBloat one = desc.bloat ? desc.bloat(context, source, body) : MapBloat::Done;
        if (body.IsEmpty())
            body.AddMany(chunk.data);
        RiffEndChunkWrite(to.get(), id);
        if (one == MapBloat::Failed) {
            MapDataReportChunk(name, "corrupt", desc, MAP_STRIPPED, "Data");
            return MapBloat::Failed;
        }
        if (one == MapBloat::Passing)
            result = one;
        if (!files.empty()) {
            MapPathWrite(files, RiffBeginChunkWrite(to.get(), id | FILE_LIST));
            RiffEndChunkWrite(to.get(), id | FILE_LIST);
        }
    }
    RiffWrite(to.get(), out);
    return result;
}
