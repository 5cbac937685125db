/*
 * Turns the chunks of a map file into the layers of a MapRecord, and converts stripped maps into
 * bloated ones. Both jobs walk the same table, CHUNKS, from top to bottom, and each entry supplies
 * the functions that create, import or bloat one layer. Loading passes each entry to LoadChunk,
 * which fills the map that is returned. Bloating passes it to BloatChunk, which writes to a new
 * container and keeps a temporary MapRecord, so that later chunks can use the layers of earlier
 * ones. A failed chunk ends either job at once.
 */
#include "Engine/Map/MapData.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Riff.h"
#include "Engine/Map/MapPath.h"
#include "Engine/Services/MsChunk.h"

// The id of a chunk consists of its type and, in the highest four bits, the variant. If the chunk refers to files, the
// list of their names is a separate chunk, which has the same id with bit 24 set.

namespace {

// For example, type 4 in variant 2 has the id 0x20000004, and its list of files has 0x21000004.
constexpr u32 VARIANT_SHIFT = 28, FILE_LIST = 0x01000000;
// Both versions are accepted when reading. New containers are written with CONTAINER_VERSION,
// whatever the version of their source.
constexpr u32 CONTAINER_VERSION = 3, OLD_CONTAINER_VERSION = 1;
// Indexed by the variant number, so the order must match the values of MAP_STRIPPED and
// MAP_BLOATED.
const char* const VARIANTS[] = {"Raw", "Stripped", "Bloated"};

// The input of one import or bloat call. It only refers to data that the caller holds: the lock on
// `data` and the list `files` end when LoadChunk or BloatChunk returns.
struct Chunk {
    const char16_t* mapName;
    // Empty if the container only has the chunk's list of files.
    std::span<const u8> data;
    const MapNames& files;
    MsProgress& progress;
};

// `create` is called if a map has no such chunk. If `create` is null, the chunk is required. Chunks without `bloat` are
// copied unchanged.
struct MapChunkDesc {
    u32 type;
    const char* name;
    void (*create)(MapRecord& map);
    // If this returns false, the whole map fails to load.
    bool (*import)(MapRecord& map, const Chunk& chunk);
    // `context` has the layers of earlier entries that were kept for others, not a whole map. If
    // `out` is still empty afterwards, the source data is copied into it.
    MapBloat (*bloat)(MapRecord& context, const Chunk& chunk, TArray<u8>& out);
    bool isNeededByOthers;                        // other chunks need this layer when they are bloated
};

// Only runs while loading, because bloating copies the header unchanged. A wrong version gets its
// own log entry here, in addition to the general one from LoadChunk.
bool MapHeaderRead(std::span<const u8> data) {
    constexpr u32 expectedSignature = 0x39871124, expectedVersion = 3;
    MsReader reader(data);
    const u32 signature = reader.Get<u32>(), version = reader.Get<u32>();
    // One check after both reads is enough, since the reader remembers a failure.
    if (reader.HasFailed() || signature != expectedSignature)
        return false;
    if (version != expectedVersion)
        LogPrintf(LOG_ERROR, "Map incorrect header version (found %u, expected %u)", version, expectedVersion);
    return version == expectedVersion;
}

// `Layer` is a pointer to a member of MapRecord that must be a std::unique_ptr. The type to
// construct is taken from that pointer, and an object that was already there is replaced.
template <auto Layer>
void Create(MapRecord& map) {
    map.*Layer = std::make_unique<typename std::remove_reference_t<decltype(map.*Layer)>::element_type>();
}
// If the import fails, the half-filled layer stays in the map. The callers then discard the whole
// record.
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

// Failure takes precedence: the result is Failed even if `isComplete` is false.
MapBloat ToResult(bool isSuccessful, bool isComplete = true) {
    if (!isSuccessful)
        return MapBloat::Failed;
    return isComplete ? MapBloat::Done : MapBloat::Incomplete;
}

// Marks a chunk as optional when there is nothing to create. A null `create` would make it
// required instead. The member keeps its initial value, which is null for visData.
void DoNothing(MapRecord&) {}

// The order matters, and it isn't that of the type numbers. Props and zones need the rectangle
// from the parameters, the environment needs the terrain, and bloating the sight data needs props,
// zones and terrain. Put a new entry after everything that it reads.
const MapChunkDesc CHUNKS[] = {
    {0, "Header", nullptr, [](MapRecord&, const Chunk& chunk) { return MapHeaderRead(chunk.data); }, nullptr, false},
    {12, "Map Parameters", DoNothing,
     [](MapRecord& map, const Chunk& chunk) { return MapParamsImport(map.params, chunk.mapName, chunk.data); },
     [](MapRecord& map, const Chunk& chunk, TArray<u8>& out) {
         // The data is copied unchanged. It is also parsed, because the bloat functions below need
         // the map's rectangle.
         out.AddMany(chunk.data);
         return ToResult(MapParamsImport(map.params, u"FILT", chunk.data));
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
         // Imports the bloated data that was just written, not the source, so that the sight data
         // can be computed from it later.
         map.props = PropsImport(map.params.rect, {out.Data(), out.Count()}, chunk.files, true);
         return ToResult(map.props != nullptr, isComplete);
     },
     true},
    {3, "Zones", [](MapRecord& map) { map.zones = ZnCreate(map.params.rect); },
     [](MapRecord& map, const Chunk& chunk) {
         map.zones = ZnImport(map.params.rect, chunk.data, chunk.files);
         return map.zones != nullptr;
     },
     [](MapRecord& map, const Chunk& chunk, TArray<u8>& out) {
         // If bloating fails, the zones stay null, as they are at the start of a conversion, and
         // the result is Failed.
         if (ZnBloat(map.params.rect, chunk.data, out))
             map.zones = ZnImport(map.params.rect, {out.Data(), out.Count()}, chunk.files);
         return ToResult(map.zones != nullptr);
     },
     true},
    // The outlines are only needed to compute the walkable areas, so they aren't loaded with a bloated map.
    {14, "Collision", Create<&MapRecord::collision>,
     [](MapRecord& map, const Chunk&) {
         Create<&MapRecord::collision>(map);
         return true;
     },
     [](MapRecord& map, const Chunk& chunk, TArray<u8>& out) {
         out.AddMany(chunk.data);
         return ToResult(Import<&MapRecord::collision>(map, chunk));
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
         return ToResult(map.terrain != nullptr);
     },
     true},
    {7, "Mission", DoNothing, [](MapRecord& map, const Chunk& chunk) { return map.mission.Import(chunk.data); },
     nullptr, false},
    {6, "Water", Create<&MapRecord::water>, ImportWithFiles<&MapRecord::water>, nullptr, false},
    {8, "Path", [](MapRecord& map) { map.path = PathCreate(map.params.guid); },
     [](MapRecord& map, const Chunk& chunk) {
         map.path = PathImport(map.params.guid, chunk.data, chunk.progress);
         return map.path != nullptr;
     },
     [](MapRecord& map, const Chunk& chunk, TArray<u8>& out) {
         // Gets the whole context, so the layers that it uses must be flagged `isNeededByOthers`.
         // The zones can't be null here: they were either bloated or created empty, or the
         // conversion has already stopped. If they are incomplete, so is the result for this
         // chunk.
         const bool isSuccessful = PathBloat(map, chunk.data, chunk.progress, out);
         return ToResult(isSuccessful, ZnIsComplete(*map.zones));
     },
     false},
    {9, "Environment", [](MapRecord& map) { map.env = EnvCreateDefault(map.params.rect); },
     [](MapRecord& map, const Chunk& chunk) {
         // The terrain is already there, either imported or created by default, because its entry
         // comes first.
         map.env = EnvImport(map.params.rect, chunk.data, chunk.files, map.terrain.get());
         return map.env != nullptr;
     },
     nullptr, false},
    {10, "Locations", Create<&MapRecord::locations>, Import<&MapRecord::locations>,
     [](MapRecord&, const Chunk& chunk, TArray<u8>& out) { return ToResult(LocBloat(chunk.data, out)); }, false},
    {15, "Light", Create<&MapRecord::lights>, Import<&MapRecord::lights>, nullptr, false},
    {16, "Shore", Create<&MapRecord::shore>, ImportWithFiles<&MapRecord::shore>, nullptr, false},
    {17, "Sight", Create<&MapRecord::sight>, Import<&MapRecord::sight>,
     [](MapRecord& map, const Chunk& chunk, TArray<u8>& out) {
         // Props and plants are merged into one list, so that StBloat can treat them alike.
         std::vector<PropSummary> objects;
         std::vector<ZnPlacement> plants;
         PropsGetSummaries(*map.props, objects);
         constexpr u32 smallestLevel = 1;
         constexpr bool onlyBlocking = true;
         ZnCollectInstances(*map.zones, *map.terrain, smallestLevel, onlyBlocking, plants);
         for (const ZnPlacement& plant : plants)
             objects.push_back({plant.file, plant.position, plant.forward, plant.up, plant.scale, u32(-1), 0});
         // Starts with the state of the zones, because plants with missing files would also be
         // missing from the result.
         bool isComplete = ZnIsComplete(*map.zones);
         const bool isSuccessful = StBloat(map.params.rect, chunk.data, objects, out, isComplete);
         return ToResult(isSuccessful, isComplete);
     },
     false},
    {18, "Sound", Create<&MapRecord::sound>, ImportWithFiles<&MapRecord::sound>, nullptr, false},
    // A map with corrupt visibility data is used without it. Then more of the map is drawn than necessary.
    {20, "VisData", DoNothing,
     [](MapRecord& map, const Chunk& chunk) {
         map.visData = std::make_unique<MapVisData>();
         // After a failure the pointer is null again, just as in a map without this chunk.
         // Returning true keeps LoadChunk from rejecting the map.
         if (!map.visData->Import(map.params.rect, chunk.data))
             map.visData.reset();
         return true;
     },
     nullptr, false},
    {21, "Occluders", Create<&MapRecord::occluders>, Import<&MapRecord::occluders>, nullptr, false},
};

// Writes, for example: Map 'x' missing chunk 'Header Stripped Data'. `part` tells the data from
// the list of files.
void MapDataReportChunk(const char16_t* mapName, const char* problem, const MapChunkDesc& chunk, u32 variant,
                        const char* part) {
    LogPrintf(LOG_ERROR, "Map '%s' %s chunk '%s %s %s'", FileNameForLog(mapName).c_str(), problem, chunk.name,
              VARIANTS[variant], part);
}

// Must be called before the container is opened, since the callers pass the result of
// RiffGetVersion straight to it.
bool MapDataCheckType(const char16_t* mapName, u32 version) {
    const bool isValid = version == CONTAINER_VERSION || version == OLD_CONTAINER_VERSION;
    if (!isValid)
        LogPrintf(LOG_ERROR, "Map '%s' is not a valid riff type", FileNameForLog(mapName).c_str());
    return isValid;
}

// Locks a chunk of a container while this object exists.
struct LockedChunk {
    LockedChunk(HRiff riff, u32 chunk) : container(riff), id(chunk) {
        // If there is no such chunk, `data` stays empty. The callers use this to test whether the
        // chunk exists.
        u32 size = 0;
        if (const u8* bytes = RiffLockChunk(riff, id, &size))
            data = {bytes, size};
    }
    ~LockedChunk() {
        if (!data.empty())
            RiffUnlockChunk(container, id);
    }
    // A copy would unlock the same chunk a second time.
    LockedChunk(const LockedChunk&) = delete;
    LockedChunk& operator=(const LockedChunk&) = delete;

    // Not owned. The container must stay open for longer than this object exists.
    HRiff container;
    u32 id;
    std::span<const u8> data;
};

// Missing is not an error, as many chunks don't refer to files. Corrupt makes the whole chunk
// fail.
enum class FileList { Missing, Corrupt, Loaded };
// Reads the chunk's list of files, if there is one.
FileList ReadFiles(HRiff riff, const char16_t* mapName, const MapChunkDesc& desc, u32 variant, MapNames& files) {
    // The shift binds more tightly than the |, so only the variant is shifted.
    const LockedChunk list(riff, desc.type | FILE_LIST | variant << VARIANT_SHIFT);
    if (list.data.empty())
        return FileList::Missing;
    if (MapPathRead(list.data, files))
        return FileList::Loaded;
    MapDataReportChunk(mapName, "corrupt", desc, variant, "Dependencies");
    return FileList::Corrupt;
}

// Converts a chunk, and copies its list of files. A missing chunk stays missing, unless it is required.
MapBloat BloatChunk(HRiff source, HRiff target, const char16_t* mapName, const MapChunkDesc& desc, MapRecord& context,
                    MsProgress& progress) {
    MapNames files;
    const FileList fileList = ReadFiles(source, mapName, desc, MAP_STRIPPED, files);
    if (fileList == FileList::Corrupt)
        return MapBloat::Failed;
    const LockedChunk chunk(source, desc.type | MAP_STRIPPED << VARIANT_SHIFT);
    // A list of files is enough for a chunk to exist, even if it has no data.
    const bool exists = !chunk.data.empty() || fileList == FileList::Loaded;
    if (!exists) {
        const bool isRequired = !desc.create;
        if (isRequired) {
            MapDataReportChunk(mapName, "missing", desc, MAP_STRIPPED, "Data");
            return MapBloat::Failed;
        }
        // Later bloat functions dereference these layers without a check, so they need at least
        // the default contents. Other layers aren't read during the conversion.
        if (desc.isNeededByOthers)
            desc.create(context);
        // Nothing is written to the target. LoadChunk will find the chunk missing there too, and
        // create the default layer.
        return MapBloat::Done;
    }

    const u32 id = desc.type | MAP_BLOATED << VARIANT_SHIFT;
    // The bloat function writes straight into the target container through this array.
    TArray<u8>& body = RiffBeginChunkWrite(target, id);
    const Chunk input = {mapName, chunk.data, files, progress};
    const MapBloat result = desc.bloat ? desc.bloat(context, input, body) : MapBloat::Done;
    // Applies to chunks without a bloat function, and to those whose function has left the body
    // empty.
    if (body.IsEmpty())
        body.AddMany(chunk.data);
    // The chunk is closed even after a failure. MapDataBloat then drops the target without writing
    // it out.
    RiffEndChunkWrite(target, id);
    if (result == MapBloat::Failed) {
        MapDataReportChunk(mapName, "corrupt", desc, MAP_STRIPPED, "Data");
    } else if (!files.empty()) {
        // The list becomes a chunk of its own, so it can only be started once the body has ended.
        MapPathWrite(files, RiffBeginChunkWrite(target, id | FILE_LIST));
        RiffEndChunkWrite(target, id | FILE_LIST);
    }
    return result;
}

// Creates the layer of a chunk. If the map has no such chunk, the layer gets its default contents. Returns false if the
// chunk is corrupt, or if it is required and missing.
bool LoadChunk(HRiff riff, const char16_t* mapName, const MapChunkDesc& desc, MapRecord& map, MsProgress& progress) {
    MapNames files;
    const FileList fileList = ReadFiles(riff, mapName, desc, MAP_BLOATED, files);
    if (fileList == FileList::Corrupt)
        return false;
    const LockedChunk chunk(riff, desc.type | MAP_BLOATED << VARIANT_SHIFT);
    // A chunk can be empty apart from its list of files.
    const bool exists = !chunk.data.empty() || fileList == FileList::Loaded;
    if (!exists) {
        const bool isRequired = !desc.create;
        if (isRequired)
            MapDataReportChunk(mapName, "missing", desc, MAP_BLOATED, "Data");
        else
            desc.create(map);
        // A missing optional chunk counts as a success, because its layer now has the default
        // contents.
        return !isRequired;
    }
    const bool isValid = desc.import(map, {mapName, chunk.data, files, progress});
    if (!isValid)
        MapDataReportChunk(mapName, "corrupt", desc, MAP_BLOATED, "Data");
    return isValid;
}

} // namespace

std::unique_ptr<MapRecord> MapDataCreateDefault(const Vec2& extent, MsProgress& progress) {
    auto map = std::make_unique<MapRecord>();
    // Must be set before the loop, because several create functions use the rectangle.
    map->params = MapParamsFromExtent(extent);
    for (const MapChunkDesc& desc : CHUNKS) {
        MsProgress::Step step(progress, 1.0f / std::size(CHUNKS));
        // The header has no create function, and a map that is built in memory doesn't need one.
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
    // Stays in effect if the map has no chunk with parameters. Otherwise that chunk, which comes
    // before all the layers, replaces it.
    map->params = MapParamsFromExtent(MAP_DEFAULT_EXTENT);
    for (const MapChunkDesc& desc : CHUNKS) {
        MsProgress::Step step(progress, 1.0f / std::size(CHUNKS));
        // The layers that were loaded so far are destroyed with `map`.
        if (!LoadChunk(riff.get(), name, desc, *map, progress))
            return nullptr;
    }
    return map;
}

MapBloat MapDataBloat(const char16_t* name, std::span<const u8> file, MsProgress& progress, TArray<u8>& out) {
    if (!MapDataCheckType(name, RiffGetVersion(u32(file.size()), file.data())))
        return MapBloat::Failed;
    const HandlePtr<HRiff> source(RiffOpen(RiffInPlace, u32(file.size()), file.data()));
    const HandlePtr<HRiff> target(RiffCreate(CONTAINER_VERSION));
    MapRecord context;                            // only has the layers that other chunks need
    context.params = MapParamsFromExtent(MAP_DEFAULT_EXTENT);
    MapBloat result = MapBloat::Done;
    for (const MapChunkDesc& desc : CHUNKS) {
        MsProgress::Step step(progress, 1.0f / std::size(CHUNKS));
        const MapBloat chunkResult = BloatChunk(source.get(), target.get(), name, desc, context, progress);
        // `out` hasn't been touched at this point, so a failed conversion leaves no partial file
        // in it.
        if (chunkResult == MapBloat::Failed)
            return MapBloat::Failed;
        // One incomplete chunk marks the whole map, and later chunks that are Done don't reset
        // this. The conversion goes on, since the map is still usable.
        if (chunkResult == MapBloat::Incomplete)
            result = MapBloat::Incomplete;
    }
    RiffWrite(target.get(), out);
    return result;
}
