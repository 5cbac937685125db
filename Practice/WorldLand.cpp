#include "Practice/WorldLand.h"
#include "Base/rtl/File.h"
#include "Engine/Map/MapPath.h"
#include "Engine/Map/ZnInt.h"
#include "Engine/Services/MsChunk.h"

namespace {

// Adds a closed outline that characters can't cross. The file stores its corners as whole numbers.
void AddOutline(Collision& collision, const std::vector<Vec2>& corners) {
    std::vector<CollPoint>& outline = collision.outlines.emplace_back();
    for (const Vec2& corner : corners)
        outline.push_back({{std::round(corner.x), std::round(corner.y)}, 0});
    outline.push_back(outline.front());
}

// Returns the corners of the regular polygon that approximates a prop's outline.
std::vector<Vec2> GetPropCorners(const WorldProp& prop, const WorldObstacle& obstacle) {
    std::vector<Vec2> corners;
    for (u32 i = 0; i < obstacle.corners; ++i) {
        const f32 angle = TURN * (f32(i) / f32(obstacle.corners) - f32(prop.rotation) / 256);
        const Vec2 direction = {std::cos(angle), std::sin(angle)};
        corners.push_back(prop.position + direction * (obstacle.radius * prop.Scale()));
    }
    return corners;
}

// Returns the outlines of everything that blocks characters: the map's edge, deep water and props.
Collision FindObstacles(const WorldPlace& place) {
    constexpr f32 edge = WORLD_EDGE;
    Collision collision;
    AddOutline(collision, {{edge, edge}, {edge, -edge}, {-edge, -edge}, {-edge, edge}});
    if (place.HasLake()) {                        // characters don't swim
        constexpr f32 deepWater = LANDING_WATER + WADING_DEPTH + 5;
        AddOutline(collision, WorldTraceLake(place.height, LAKE_MIDDLE, deepWater));
    }
    for (const WorldProp& prop : WorldPlaceProps(place)) {
        const WorldObstacle& obstacle = WorldGetObstacle(prop.model);
        if (obstacle.corners)
            AddOutline(collision, GetPropCorners(prop, obstacle));
    }
    return collision;
}

// Writes the outlines that characters can't cross.
TArray<u8> WriteCollision(const Collision& collision) {
    constexpr u32 signature = 0xFA9A8550;
    constexpr u8  version = 0;
    TArray<u8> points, out;
    u16 pointCount = 0;
    for (const std::vector<CollPoint>& outline : collision.outlines) {
        MsWrite(points, u8(outline.size()));
        for (const CollPoint& point : outline) {
            MsWrite(points, Vec2i{s32(point.position.x), s32(point.position.y)});
            MsWrite(points, point.flags);
            ++pointCount;
        }
    }
    MsWrite(out, signature);
    MsWrite(out, version);
    MsWrite(out, u16(collision.outlines.size()));
    MsWrite(out, pointCount);
    out.AddMany(points.Data(), points.Count());
    return out;
}

// Returns the shapes that cast shadows, for all props and for the given plants.
std::vector<MeadowShadow> CollectShadows(const WorldPlace& place, std::span<const ZnPlacement> plants) {
    std::vector<MeadowShadow> shadows;
    const auto addShadows = [&](u32 modelFile, const Vec2& position, f32 scale) {
        for (const MeadowShadow& shadow : WorldGetObstacle(modelFile).shadows)
            shadows.push_back({position, shadow.low * scale, shadow.high * scale, shadow.lowRadius * scale,
                               shadow.highRadius * scale});
    };
    for (const WorldProp& prop : WorldPlaceProps(place))
        addShadows(prop.model, prop.position, prop.Scale());
    for (const ZnPlacement& plant : plants) {
        const u32 modelFile = FileNameToId(plant.file);
        if (modelFile < MODELS_END)               // smaller plants cast no shadows
            addShadows(modelFile, {plant.position.x, plant.position.y}, plant.scale);
    }
    return shadows;
}

// Writes the props as file servers deliver them. The client computes the rest from their models.
TArray<u8> WriteProps(const WorldPlace& place) {
    constexpr u32 signature = 0x39583392;
    constexpr u8  version = 17, noTilt = 0, flags = 0, extraPointCount = 0;
    constexpr u16 keyCount = 0;
    enum Tag : u8 { TAG_PROPS = 0, TAG_KEYS = 4, TAG_END = 255 };
    const std::vector<WorldProp> props = WorldPlaceProps(place);
    TArray<u8> out;
    MsWrite(out, signature);
    MsWrite(out, version);
    MsChunkWriteTag(MAP_STRIPPED, TAG_PROPS, out);
    MsWrite(out, u16(props.size()));
    for (const WorldProp& prop : props) {
        MsWrite(out, u16(prop.model - FIR));
        MsWrite(out, prop.PositionOnGround(place));
        for (u8 value : {noTilt, noTilt, prop.rotation, prop.size, flags, extraPointCount})
            MsWrite(out, value);
    }
    MsChunkWriteTag(MAP_STRIPPED, TAG_KEYS, out);
    MsWrite(out, keyCount);
    MsChunkWriteTag(MAP_STRIPPED, TAG_END, out);
    return out;
}

enum PlantFlags : u32 {
    PLANT_UPRIGHT = 0,
    PLANT_LEANS_WITH_SLOPE = 0x4,
    PLANT_LEANS_SLIGHTLY = 0x20,
    PLANT_FLOATS_ANYWHERE = 0x40 | 0x200,
    PLANT_IN_WATER = 0x80 | 0x200,
};
struct PlantModel {
    f32 cumulativeChance;                         // of this model and those before it
    u32 flags;                                    // PlantFlags
};
struct PlantLayer {
    f32 radius, density, spread;                  // from a radius of 19.2 on, plants that hide the player fade
    u8 noise;                                     // 0: none, to 3: strong
    std::vector<PlantModel> models;
};
// Layers of plants, and the outlines of the areas where they grow.
struct PlantZone {
    std::vector<PlantLayer> layers;
    std::vector<std::vector<Vec2>> areas;
};

// Returns a regular polygon around the middle of the map. Its corners go clockwise.
std::vector<Vec2> MakePlantPolygon(u32 corners, f32 radius) {
    std::vector<Vec2> outline;
    for (u32 i = 0; i < corners; ++i) {
        const f32 angle = -TURN * (f32(i) + 0.5f) / f32(corners);
        outline.push_back({radius * std::cos(angle), radius * std::sin(angle)});
    }
    return outline;
}

// Returns the half of the forest around the green that is on the left (`side` is 1) or on the right (-1). The outline
// follows the edge of the map, and returns along the green.
std::vector<Vec2> MakeForestHalf(f32 side) {
    constexpr f32 outerEdge = 3000, innerRadius = 1300;
    constexpr u32 arcSteps = 8;
    std::vector<Vec2> outline = {{0, -side * outerEdge},
                                 {-side * outerEdge, -side * outerEdge},
                                 {-side * outerEdge, side * outerEdge},
                                 {0, side * outerEdge}};
    for (u32 i = 0; i <= arcSteps; ++i) {
        const f32 angle = TURN / 4 + TURN / 2 * f32(i) / arcSteps;
        outline.push_back({side * innerRadius * std::cos(angle), side * innerRadius * std::sin(angle)});
    }
    return outline;
}

// Returns the zones with their models in the order of WorldGetPlantFiles.
std::vector<PlantZone> GetPlantZones() {
    const std::vector<Vec2> green = MakePlantPolygon(10, 1500), wholeMap = MakePlantPolygon(4, 4200);
    const PlantLayer grassAndFlowers = {
        .radius = 8, .density = 1, .spread = 0, .noise = 1, .models = {{0.8f, PLANT_UPRIGHT}, {1, PLANT_UPRIGHT}}};
    const PlantLayer bushes = {
        .radius = 18, .density = 0.15f, .spread = 0.4f, .noise = 2, .models = {{1, PLANT_UPRIGHT}}};
    const PlantLayer saplings = {
        .radius = 20, .density = 0.4f, .spread = 0.4f, .noise = 2, .models = {{1, PLANT_LEANS_WITH_SLOPE}}};
    const PlantLayer oaks = {
        .radius = 110, .density = 0.5f, .spread = 0.3f, .noise = 0, .models = {{1, PLANT_UPRIGHT}}};
    const PlantLayer firs = {
        .radius = 70, .density = 0.9f, .spread = 0.35f, .noise = 1, .models = {{1, PLANT_UPRIGHT}}};
    const PlantLayer rocks = {
        .radius = 37, .density = 0.2f, .spread = 0.4f, .noise = 2, .models = {{1, PLANT_LEANS_SLIGHTLY}}};
    const PlantLayer lilies = {
        .radius = 12, .density = 0.5f, .spread = 0.4f, .noise = 3, .models = {{1, PLANT_FLOATS_ANYWHERE}}};
    const PlantLayer waterWeeds = {
        .radius = 8, .density = 0.8f, .spread = 0, .noise = 2, .models = {{1, PLANT_IN_WATER}}};
    return {{.layers = {grassAndFlowers}, .areas = {green}},
            {.layers = {bushes, saplings}, .areas = {wholeMap}},
            {.layers = {oaks, firs, rocks}, .areas = {MakeForestHalf(1), MakeForestHalf(-1)}},
            {.layers = {lilies, waterWeeds}, .areas = {wholeMap}}};
}

// Writes one field of all layers.
template <typename T>
void WriteField(const std::vector<PlantLayer>& layers, T PlantLayer::*field, TArray<u8>& out) {
    for (const PlantLayer& layer : layers)
        MsWrite(out, layer.*field);
}

// Writes the layers of a zone. The file has one array for each field, not one record for each layer.
void WritePlantLayers(u32 zoneId, const std::vector<PlantLayer>& layers, TArray<u8>& out) {
    constexpr char16_t noName = 0;
    constexpr u32 narrowFadeBand = 0;
    std::vector<PlantModel> models;
    for (const PlantLayer& layer : layers)
        models.insert(models.end(), layer.models.begin(), layer.models.end());
    MsWrite(out, zoneId);
    MsWrite(out, noName);
    MsWrite(out, u32(layers.size()));
    MsWrite(out, u32(models.size()));
    for (size_t i = 0; i < layers.size(); ++i)
        MsWrite(out, narrowFadeBand);
    WriteField(layers, &PlantLayer::radius, out);
    WriteField(layers, &PlantLayer::radius, out);           // the same for smaller plants
    WriteField(layers, &PlantLayer::density, out);
    WriteField(layers, &PlantLayer::spread, out);
    WriteField(layers, &PlantLayer::noise, out);
    for (const PlantLayer& layer : layers)
        MsWrite(out, u32(layer.models.size()));
    for (const PlantModel& model : models)
        MsWrite(out, model.cumulativeChance);
    for (const PlantModel& model : models)
        MsWrite(out, model.flags);
}

void WritePlantArea(u32 zoneId, const std::vector<Vec2>& outline, f32 waterHeight, TArray<u8>& out) {
    constexpr f32 stepsPerUnit = 65'536 / 50'000.f, lowest = -25'000;
    const u8 seed = u8(zoneId * 37);              // any number that differs between the zones
    MsWrite(out, zoneId);
    MsWrite(out, seed);
    MsWrite(out, u16(MathRoundU((waterHeight - lowest) * stepsPerUnit)));
    MsWrite(out, u32(outline.size()));
    for (const Vec2& corner : outline)
        MsWrite(out, corner);
}

u32 CountPlantAreas(const std::vector<PlantZone>& zones) {
    size_t count = 0;
    for (const PlantZone& zone : zones)
        count += zone.areas.size();
    return u32(count);
}

// Writes the plants that the client distributes by itself: grass and flowers on the green; bushes and saplings on the
// whole map, which lean with the slope; a forest around the green; lilies and water weeds on the lake.
TArray<u8> WriteZones(const WorldPlace& place) {
    constexpr u32 signature = 0x59220320;
    constexpr u8  version = 10, coverCount = 0;   // the client finds ground cover by its definition
    enum Tag : u8 { TAG_DEFINITIONS = 1, TAG_COVER = 2, TAG_ZONES = 3, TAG_END = 255 };
    const std::vector<PlantZone> zones = GetPlantZones();
    const auto getZoneId = [](u32 index) { return index + 1; };
    TArray<u8> out;
    MsWrite(out, signature);
    MsWrite(out, version);
    MsChunkWrite(MAP_STRIPPED, TAG_DEFINITIONS, out, [&] {
        MsWrite(out, u32(zones.size()));
        for (u32 i = 0; i < zones.size(); ++i)
            WritePlantLayers(getZoneId(i), zones[i].layers, out);
    });
    MsChunkWrite(MAP_BLOATED, TAG_COVER, out, [&] { MsWrite(out, coverCount); });
    MsChunkWrite(MAP_STRIPPED, TAG_ZONES, out, [&] {
        MsWrite(out, CountPlantAreas(zones));
        for (u32 i = 0; i < zones.size(); ++i)
            for (const std::vector<Vec2>& outline : zones[i].areas)
                WritePlantArea(getZoneId(i), outline, place.water, out);
    });
    MsChunkWrite(MAP_BLOATED, TAG_END, out, [] {});
    return out;
}

// Converts the props as the client does.
PropsPtr LoadProps(std::span<const u8> chunk, MsProgress& progress) {
    const auto readOutlines = [](const char16_t* model, ModelCollisionData& collision) {
        if (FileNameToId(model) == BRIDGE)        // other props have their outlines on the map itself
            collision.points = WorldOutlineBridge();
        return true;
    };
    const MapNames models = WorldListFiles(FIR, MODELS_END);
    TArray<u8> bloated;
    bool isComplete = true;                       // always, because `readOutlines` knows all models
    if (!PropsBloat(chunk, models, progress, bloated, isComplete, readOutlines))
        FATAL("The props of the practice map are invalid");
    return PropsImport(WORLD_RECT, bloated, models, true);
}

// Converts the plants as the client does.
ZonesPtr LoadZones(std::span<const u8> chunk) {
    TArray<u8> bloated;
    if (!ZnBloat(WORLD_RECT, chunk, bloated))
        FATAL("The plants of the practice map are invalid");
    return ZnImport(WORLD_RECT, bloated, WorldGetPlantFiles());
}

// Describes the plants' models, which can't be loaded because the archive doesn't exist yet. Only trees block
// characters.
void DescribePlantModels(MapRecord& map) {
    for (const std::u16string& name : WorldGetPlantFiles()) {
        const u32 model = FileNameToId(name.c_str());
        const bool isTree = model == FIR || model == OAK;
        map.zones->modelInfos.try_emplace(name);
        if (isTree)
            map.zones->modelInfos[name].blockingRadius = WorldGetObstacle(model).radius;
    }
}

u32 GetMapFlags(const WorldPlace& place) { return place.type << 24; }

// Returns the ground with the shadows of all props and of the given plants. Also adds it to `map`.
TArray<u8> MakeTerrain(const WorldPlace& place, std::span<const ZnPlacement> plants, MsProgress& progress,
                       MapRecord& map) {
    const std::vector<MeadowShadow> shadows = CollectShadows(place, plants);
    TArray<u8> chunk = GroundWrite(MeadowDescribe(WORLD_RECT, place.height, place.SunAngle(), shadows)), bloated;
    if (!TrnDataBloat(WORLD_RECT, chunk, progress, bloated))
        FATAL("The ground of the practice map is invalid");
    map.terrain = TrnImport(WORLD_RECT, GetMapFlags(place), bloated, MeadowTextureNames(), progress);
    return chunk;
}

// Returns the paths. They contain a checksum of the walkable areas that the client computes from them.
TArray<u8> MakePaths(const MapRecord& map, MsProgress& progress) {
    const std::vector<Vec2> seeds = {{0, 0}};
    TArray<u8> bloated;
    if (!PathBloat(map, GroundWritePaths(seeds), progress, bloated))
        FATAL("The paths of the practice map are invalid");
    return GroundWritePaths(seeds, GroundPathChecksum(bloated));
}

} // namespace

// The ground needs the plants and props, which cast shadows on it, and the paths need the ground and the obstacles.
WorldLand WorldMakeLand(const WorldPlace& place) {
    constexpr u32 finestLevel = 2;
    constexpr bool onlyBlocking = false;
    WorldLand land = {.props = WriteProps(place), .zones = WriteZones(place)};
    MsProgress progress;
    MapRecord map;
    map.params = {WORLD_RECT, GetMapFlags(place)};
    map.props = LoadProps(land.props, progress);
    map.zones = LoadZones(land.zones);
    DescribePlantModels(map);
    map.collision = std::make_unique<Collision>(FindObstacles(place));

    // Make the ground twice: first without plants, because they stand on it, and then again with their shadows.
    std::vector<ZnPlacement> plants;
    MakeTerrain(place, plants, progress, map);
    ZnCollectInstances(*map.zones, *map.terrain, finestLevel, onlyBlocking, plants);
    land.terrain = MakeTerrain(place, plants, progress, map);
    land.paths = MakePaths(map, progress);
    return land;
}

TArray<u8> WorldWriteOutlines(const WorldPlace& place) { return WriteCollision(FindObstacles(place)); }

const MapNames& WorldGetPlantFiles() {
    static const MapNames names = [] {
        MapNames list;
        for (u32 id :
             {u32(GRASS), u32(FLOWERS), u32(BUSH), u32(SAPLING), u32(OAK), u32(FIR), u32(ROCK), u32(LILY), u32(GRASS)})
            list.push_back(FileIdToName(id).text);
        return list;
    }();
    return names;
}

MapNames WorldListFiles(u32 first, u32 end) {
    MapNames names;
    for (u32 id = first; id < end; ++id)
        names.push_back(FileIdToName(id).text);
    return names;
}
