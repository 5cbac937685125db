#include "Practice/WorldLand.h"
#include "Base/rtl/File.h"
#include "Engine/Map/MapPath.h"
#include "Engine/Map/ZnInt.h"
#include "Engine/Services/MsChunk.h"

#include <map>

namespace {

Collision FindObstacles(const WorldPlace& place) {
    constexpr f32 edge = WORLD_EDGE;
    Collision collision = {{{{{edge, edge}, 0}, {{edge, -edge}, 0}, {{-edge, -edge}, 0}, {{-edge, edge}, 0},
                             {{edge, edge}, 0}}}};
    if (place.HasLake()) {                        // characters don't swim
        std::vector<CollPoint>& deepWater = collision.outlines.emplace_back();
        for (const Vec2& point : WorldTraceWater(place.height, LAKE_MIDDLE, LANDING_WATER + WADING_DEPTH + 5, false))
            deepWater.push_back({{std::round(point.x), std::round(point.y)}, 0});
        deepWater.push_back(deepWater.front());
    }
    for (const WorldProp& prop : WorldPlaceProps(place)) {
        const WorldObstacle& obstacle = WorldGetObstacle(prop.model);
        if (!obstacle.corners)
            continue;
        std::vector<CollPoint>& outline = collision.outlines.emplace_back();
        for (u32 i = 0; i <= obstacle.corners; ++i) {
            const f32 angle = TURN * (f32(i % obstacle.corners) / f32(obstacle.corners) - f32(prop.rotation) / 256);
            const Vec2 corner =
                prop.position + Vec2{std::cos(angle), std::sin(angle)} * (obstacle.radius * prop.Scale());
            outline.push_back({{std::round(corner.x), std::round(corner.y)}, 0});
        }
    }
    return collision;
}

TArray<u8> WriteCollision(const Collision& collision) {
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
    MsWrite(out, u32(0xFA9A8550));
    MsWrite(out, u8(0));
    MsWrite(out, u16(collision.outlines.size()));
    MsWrite(out, pointCount);
    out.AddMany(points.Data(), points.Count());
    return out;
}

TArray<u8> WriteGround(const WorldPlace& place, std::span<const ZnPlacement> plants) {
    std::vector<MeadowShadow> shadows;
    const auto addShadows = [&](u32 modelFile, const Vec2& position, f32 scale) {
        if (modelFile < MODELS_END)
            for (const MeadowShadow& shadow : WorldGetObstacle(modelFile).shadows)
                shadows.push_back({position, shadow.low * scale, shadow.high * scale, shadow.lowRadius * scale,
                                   shadow.highRadius * scale});
    };
    for (const WorldProp& prop : WorldPlaceProps(place))
        addShadows(prop.model, prop.position, prop.Scale());
    for (const ZnPlacement& plant : plants)
        addShadows(FileNameToId(plant.file), {plant.position.x, plant.position.y}, plant.scale);
    return GroundWrite(MeadowDescribe(WORLD_RECT, place.height, TURN * f32(place.sunAngle) / 256, shadows));
}

TArray<u8> WriteProps(const WorldPlace& place) {
    const std::vector<WorldProp> props = WorldPlaceProps(place);
    TArray<u8> out;
    MsWrite(out, u32(0x39583392));
    MsWrite(out, u8(17));
    enum Tag : u8 { TAG_PROPS = 0, TAG_KEYS = 4, TAG_END = 255 };
    MsChunkWriteTag(MAP_STRIPPED, TAG_PROPS, out);
    MsWrite(out, u16(props.size()));
    for (const WorldProp& prop : props) {
        MsWrite(out, u16(prop.model - FIR));
        MsWrite(out, prop.PositionOnGround(place));
        for (u8 value : {u8(0), u8(0), prop.rotation, prop.size, u8(0), u8(0)})
            MsWrite(out, value);
    }
    MsChunkWriteTag(MAP_STRIPPED, TAG_KEYS, out);
    MsWrite(out, u16(0));
    MsChunkWriteTag(MAP_STRIPPED, TAG_END, out);
    return out;
}

// Writes the plants that the client distributes by itself: grass and flowers on the green; bushes and saplings on the
// whole map, which lean with the slope; a forest around the green; lilies and water weeds on the lake.
TArray<u8> WriteZones(const WorldPlace& place) {
    constexpr u32 leansWithSlope = 0x4, leansSlightly = 0x20, floatsAnywhere = 0x40 | 0x200, inWater = 0x80 | 0x200;
    struct PlantLayer {
        f32 radius, density, spread;                // from a radius of 19.2 on, plants that hide the player fade
        u8 noise;                                   // 0: none, to 3: strong
        std::vector<std::pair<f32, u32>> models;  // the cumulative probability of each model, and its flags
    };
    constexpr f32 outerEdge = 3000, innerRadius = 1300;    // the forest consists of two halves around the green
    const auto makePolygon = [](u32 corners, f32 radius, f32 firstCorner = 0.5f) {    // clockwise
        std::vector<Vec2> outline;
        for (u32 i = 0; i < corners; ++i) {
            const f32 angle = -TURN * (f32(i) + firstCorner) / f32(corners);
            outline.push_back({radius * std::cos(angle), radius * std::sin(angle)});
        }
        return outline;
    };
    const auto makeHalf = [&](f32 side) {
        std::vector<Vec2> outline = {
            {0, -side * outerEdge}, {-side * outerEdge, -side * outerEdge}, {-side * outerEdge, side * outerEdge},
            {0, side * outerEdge}};
        for (u32 i = 0; i <= 8; ++i) {
            const f32 angle = TURN / 4 + TURN / 2 * f32(i) / 8;
            outline.push_back({side * innerRadius * std::cos(angle), side * innerRadius * std::sin(angle)});
        }
        return outline;
    };
    const struct { std::vector<PlantLayer> layers; std::vector<std::vector<Vec2>> areas; } definitions[] = {
        {{{8, 1, 0, 1, {{0.8f, 0}, {1, 0}}}}, {makePolygon(10, 1500)}},
        {{{18, 0.15f, 0.4f, 2, {{1, 0}}}, {20, 0.4f, 0.4f, 2, {{1, leansWithSlope}}}}, {makePolygon(4, 4200)}},
        {{{110, 0.5f, 0.3f, 0, {{1, 0}}}, {70, 0.9f, 0.35f, 1, {{1, 0}}}, {37, 0.2f, 0.4f, 2, {{1, leansSlightly}}}},
         {makeHalf(1), makeHalf(-1)}},
        {{{12, 0.5f, 0.4f, 3, {{1, floatsAnywhere}}}, {8, 0.8f, 0, 2, {{1, inWater}}}}, {makePolygon(4, 4200)}}};
    TArray<u8> out;
    enum Tag : u8 { TAG_DEFINITIONS = 1, TAG_COVER = 2, TAG_ZONES = 3, TAG_END = 255 };
    const auto writePart = [&](u32 variant, u8 tag, auto write) { MsChunkWrite(variant, tag, out, write); };
    MsWrite(out, u32(0x59220320));
    MsWrite(out, u8(10));
    writePart(MAP_STRIPPED, TAG_DEFINITIONS, [&] {
        MsWrite(out, u32(std::size(definitions)));
        for (const auto& definition : definitions) {
            const auto writeForLayers = [&](auto getValue) {
                for (const PlantLayer& layer : definition.layers)
                    MsWrite(out, getValue(layer));
            };
            size_t modelCount = 0;
            for (const PlantLayer& layer : definition.layers)
                modelCount += layer.models.size();
            MsWrite(out, u32(&definition - definitions + 1));
            MsWrite(out, char16_t(0));
            MsWrite(out, u32(definition.layers.size()));
            MsWrite(out, u32(modelCount));
            writeForLayers([](const PlantLayer&) { return u32(0); });    // narrow bands in which plants fade
            writeForLayers([](const PlantLayer& layer) { return layer.radius; });
            writeForLayers([](const PlantLayer& layer) { return layer.radius; });    // without smaller plants
            writeForLayers([](const PlantLayer& layer) { return layer.density; });
            writeForLayers([](const PlantLayer& layer) { return layer.spread; });
            writeForLayers([](const PlantLayer& layer) { return layer.noise; });
            writeForLayers([](const PlantLayer& layer) { return u32(layer.models.size()); });
            for (const PlantLayer& layer : definition.layers)
                for (const auto& [chance, flags] : layer.models)
                    MsWrite(out, chance);
            for (const PlantLayer& layer : definition.layers)
                for (const auto& [chance, flags] : layer.models)
                    MsWrite(out, flags);
        }
    });
    writePart(MAP_BLOATED, TAG_COVER, [&] { MsWrite(out, u8(0)); });    // the client finds it by its definition
    writePart(MAP_STRIPPED, TAG_ZONES, [&] {
        u32 count = 0;
        for (const auto& definition : definitions)
            count += u32(definition.areas.size());
        MsWrite(out, count);
        for (const auto& definition : definitions)
            for (const std::vector<Vec2>& outline : definition.areas) {
                constexpr f32 stepsPerUnit = 65'536 / 50'000.f, lowest = -25'000;
                const u32 id = u32(&definition - definitions + 1);
                const u8 seed = u8(id * 37);      // any number that differs between the zones
                MsWrite(out, id);
                MsWrite(out, seed);
                MsWrite(out, u16(MathRoundU((place.water - lowest) * stepsPerUnit)));
                MsWrite(out, u32(outline.size()));
                for (const Vec2& corner : outline)
                    MsWrite(out, corner);
            }
    });
    writePart(MAP_BLOATED, TAG_END, [] {});
    return out;
}

WorldLand MakeLand(const WorldPlace& place) {
    WorldLand land;
    MsProgress progress;
    const MapNames models = WorldListFiles(FIR, MODELS_END);
    bool isComplete = true;
    const auto readOutlines = [](const char16_t* model, ModelCollisionData& collision) {
        if (FileNameToId(model) == BRIDGE)        // other props have their outlines on the map itself
            collision.points = WorldOutlineBridge();
        return true;
    };
    land.props[MAP_STRIPPED] = WriteProps(place);
    if (!PropsBloat(land.props[MAP_STRIPPED], models, progress, land.props[MAP_BLOATED], isComplete, readOutlines))
        FATAL("The props of the practice map are invalid");
    land.zones[MAP_STRIPPED] = WriteZones(place);
    if (!ZnBloat(WORLD_RECT, land.zones[MAP_STRIPPED], land.zones[MAP_BLOATED]))
        FATAL("The plants of the practice map are invalid");

    MapRecord map;
    map.params = {WORLD_RECT, place.type << 24};
    map.props = PropsImport(WORLD_RECT, land.props[MAP_BLOATED], models, true);
    map.zones = ZnImport(WORLD_RECT, land.zones[MAP_BLOATED], WorldGetPlantFiles());
    // The archive doesn't exist yet. So describe the plants' models here, because they can't be loaded. Only trees
    // block characters.
    for (const std::u16string& name : WorldGetPlantFiles()) {
        const u32 model = FileNameToId(name.c_str());
        const bool isTree = model == FIR || model == OAK;
        map.zones->modelInfos.try_emplace(name);
        if (isTree)
            map.zones->modelInfos[name].blockingRadius = WorldGetObstacle(model).radius;
    }
    map.collision = std::make_unique<Collision>(FindObstacles(place));
    // The plants stand on the ground, but it also contains their shadows. So write it without plants first.
    std::vector<ZnPlacement> plants;
    for (u32 pass = 0; pass < 2; ++pass) {
        land.terrain[MAP_STRIPPED] = WriteGround(place, plants);
        land.terrain[MAP_BLOATED].Clear();
        if (!TrnDataBloat(WORLD_RECT, land.terrain[MAP_STRIPPED], progress, land.terrain[MAP_BLOATED]))
            FATAL("The ground of the practice map is invalid");
        map.terrain =
            TrnImport(WORLD_RECT, place.type << 24, land.terrain[MAP_BLOATED], MeadowTextureNames(), progress);
        plants.clear();
        ZnCollectInstances(*map.zones, *map.terrain, 2, false, plants);
    }
    const auto writePaths = [&](u32 checksum) {
        land.paths[MAP_STRIPPED] = GroundWritePaths({{0, 0}}, checksum);
        land.paths[MAP_BLOATED].Clear();
        if (!PathBloat(map, land.paths[MAP_STRIPPED], progress, land.paths[MAP_BLOATED]))
            FATAL("The paths of the practice map are invalid");
    };
    // The stripped paths contain a checksum of the bloated ones, so write them twice.
    writePaths(0);
    writePaths(GroundPathChecksum(land.paths[MAP_BLOATED]));
    return land;
}

} // namespace

const WorldLand& WorldGetLand(const WorldPlace& place) {
    static std::map<std::tuple<WorldScene, MeadowHeightFunction*, f32>, WorldLand> lands;
    const auto [entry, isNew] = lands.try_emplace({place.scene, place.height, place.water});
    if (isNew)
        entry->second = MakeLand(place);
    return entry->second;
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
