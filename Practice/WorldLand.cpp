#include "Practice/WorldLand.h"
#include "Base/rtl/File.h"
#include "Engine/Map/MapPath.h"
#include "Engine/Map/ZnInt.h"
#include "Engine/Services/MsChunk.h"

#include <map>

namespace {

Collision OutlineProps(const WorldPlace& place) {
    constexpr f32 edge = WORLD_EDGE;
    Collision collision = {{{{{edge, edge}, 0}, {{edge, -edge}, 0}, {{-edge, -edge}, 0}, {{-edge, edge}, 0},
                             {{edge, edge}, 0}}}};
    if (place.height == MeadowLandingHeight) {    // nobody swims
        std::vector<CollPoint>& deep = collision.outlines.emplace_back();
        for (const Vec2& at : WorldTraceWater(place.height, LAKE_MIDDLE, LANDING_WATER + WADING_DEPTH + 5, false))
            deep.push_back({{std::round(at.x), std::round(at.y)}, 0});
        deep.push_back(deep.front());
    }
    for (const WorldProp& prop : WorldPlaceProps(place)) {
        const WorldObstacle& body = WorldGetObstacle(prop.model);
        if (!body.corners)
            continue;
        std::vector<CollPoint>& outline = collision.outlines.emplace_back();
        for (u32 i = 0; i <= body.corners; ++i) {
            const f32 angle = TURN * (f32(i % body.corners) / f32(body.corners) - f32(prop.turn) / 256);
            const Vec2 corner = prop.at + Vec2{std::cos(angle), std::sin(angle)} * (body.radius * prop.Scale());
            outline.push_back({{std::round(corner.x), std::round(corner.y)}, 0});
        }
    }
    return collision;
}

TArray<u8> WriteCollision(const Collision& collision) {
    TArray<u8> outlines, out;
    u16 points = 0;
    for (const std::vector<CollPoint>& outline : collision.outlines) {
        MsWrite(outlines, u8(outline.size()));
        for (const CollPoint& point : outline) {
            MsWrite(outlines, Vec2i{s32(point.position.x), s32(point.position.y)});
            MsWrite(outlines, point.flags);
            ++points;
        }
    }
    MsWrite(out, u32(0xFA9A8550));
    MsWrite(out, u8(0));
    MsWrite(out, u16(collision.outlines.size()));
    MsWrite(out, points);
    out.AddMany(outlines.Data(), outlines.Count());
    return out;
}

TArray<u8> WriteGround(const WorldPlace& place, std::span<const ZnPlacement> plants) {
    std::vector<MeadowShadow> shades;
    const auto add = [&](u32 model, const Vec2& at, f32 scale) {
        if (model < MODELS_END)
            for (const MeadowShadow& s : WorldGetObstacle(model).shades)
                shades.push_back({at, s.low * scale, s.high * scale, s.lowRadius * scale, s.highRadius * scale});
    };
    for (const WorldProp& prop : WorldPlaceProps(place))
        add(prop.model, prop.at, prop.Scale());
    for (const ZnPlacement& plant : plants)
        add(FileNameToId(plant.file), {plant.position.x, plant.position.y}, plant.scale);
    return GroundWrite(MeadowDescribe(WORLD_RECT, place.height, TURN * f32(place.sunAngle) / 256, shades));
}

TArray<u8> WriteProps(const WorldPlace& place) {
    const std::vector<WorldProp> props = WorldPlaceProps(place);
    TArray<u8> out;
    MsWrite(out, u32(0x39583392));
    MsWrite(out, u8(17));
    MsChunkWriteTag(MAP_STRIPPED, 0, out);
    MsWrite(out, u16(props.size()));
    for (const WorldProp& prop : props) {
        MsWrite(out, u16(prop.model - FIR));
        MsWrite(out, prop.Position(place));
        for (u8 value : {u8(0), u8(0), prop.turn, prop.size, u8(0), u8(0)})
            MsWrite(out, value);
    }
    MsChunkWriteTag(MAP_STRIPPED, 4, out);
    MsWrite(out, u16(0));
    MsChunkWriteTag(MAP_STRIPPED, 255, out);
    return out;
}

// What grows by itself: grass and flowers on the green; up to the edge of the map bushes, and saplings that lean with
// the slope; around the green a wood, and lilies on the lake and weeds in it
TArray<u8> WriteZones(const WorldPlace& place) {
    constexpr u32 leans = 0x4, leansALittle = 0x20, floatsAnywhere = 0x40 | 0x200, inWater = 0x80 | 0x200;
    struct Layer {
        f32 radius, density, spread;                // from a radius of 19.2 on, what hides the player fades
        u8 noise;    // 0 none to 3 heavy
        std::vector<std::pair<f32, u32>> models;    // up to which chance, and flags
    };
    constexpr f32 edge = 3000, inner = 1300;      // of the wood, in two halves around the green
    const auto round = [](u32 corners, f32 radius, f32 from = 0.5f) {        // clockwise
        std::vector<Vec2> outline;
        for (u32 i = 0; i < corners; ++i) {
            const f32 angle = -TURN * (f32(i) + from) / f32(corners);
            outline.push_back({radius * std::cos(angle), radius * std::sin(angle)});
        }
        return outline;
    };
    const auto half = [&](f32 side) {
        std::vector<Vec2> outline = {
            {0, -side * edge}, {-side * edge, -side * edge}, {-side * edge, side * edge}, {0, side * edge}};
        for (u32 i = 0; i <= 8; ++i) {
            const f32 angle = TURN / 4 + TURN / 2 * f32(i) / 8;
            outline.push_back({side * inner * std::cos(angle), side * inner * std::sin(angle)});
        }
        return outline;
    };
    const struct { std::vector<Layer> layers; std::vector<std::vector<Vec2>> areas; } kinds[] = {
        {{{8, 1, 0, 1, {{0.8f, 0}, {1, 0}}}}, {round(10, 1500)}},
        {{{18, 0.15f, 0.4f, 2, {{1, 0}}}, {20, 0.4f, 0.4f, 2, {{1, leans}}}}, {round(4, 4200)}},
        {{{110, 0.5f, 0.3f, 0, {{1, 0}}}, {70, 0.9f, 0.35f, 1, {{1, 0}}}, {37, 0.2f, 0.4f, 2, {{1, leansALittle}}}},
         {half(1), half(-1)}},
        {{{12, 0.5f, 0.4f, 3, {{1, floatsAnywhere}}}, {8, 0.8f, 0, 2, {{1, inWater}}}}, {round(4, 4200)}}};
    TArray<u8> out;
    const auto part = [&](u32 variant, u8 tag, auto write) { MsChunkWrite(variant, tag, out, write); };
    MsWrite(out, u32(0x59220320));
    MsWrite(out, u8(10));
    part(MAP_STRIPPED, 1, [&] {
        MsWrite(out, u32(std::size(kinds)));
        for (const auto& kind : kinds) {
            const auto all = [&](auto value) {
                for (const Layer& layer : kind.layers)
                    MsWrite(out, value(layer));
            };
            size_t models = 0;
            for (const Layer& layer : kind.layers)
                models += layer.models.size();
            MsWrite(out, u32(&kind - kinds + 1));
            MsWrite(out, char16_t(0));
            MsWrite(out, u32(kind.layers.size()));
            MsWrite(out, u32(models));
            all([](const Layer&) { return u32(0); });           // narrow fade bands
            all([](const Layer& layer) { return layer.radius; });
            all([](const Layer& layer) { return layer.radius; });             // kept free of smaller plants
            all([](const Layer& layer) { return layer.density; });
            all([](const Layer& layer) { return layer.spread; });
            all([](const Layer& layer) { return layer.noise; });
            all([](const Layer& layer) { return u32(layer.models.size()); });
            for (const Layer& layer : kind.layers)
                for (const auto& [chance, flags] : layer.models)
                    MsWrite(out, chance);
            for (const Layer& layer : kind.layers)
                for (const auto& [chance, flags] : layer.models)
                    MsWrite(out, flags);
        }
    });
    part(MAP_BLOATED, 2, [&] { MsWrite(out, u8(0)); });         // ground cover is found by its definition
    part(MAP_STRIPPED, 3, [&] {
        u32 count = 0;
        for (const auto& kind : kinds)
            count += u32(kind.areas.size());
        MsWrite(out, count);
        for (const auto& kind : kinds)
            for (const std::vector<Vec2>& outline : kind.areas) {
                constexpr f32 steps = 65'536 / 50'000.f, lowest = -25'000;
                MsWrite(out, u32(&kind - kinds + 1));
                MsWrite(out, u8((&kind - kinds + 1) * 37));
                MsWrite(out, u16(MathRoundU((place.water - lowest) * steps)));
                MsWrite(out, u32(outline.size()));
                for (const Vec2& corner : outline)
                    MsWrite(out, corner);
            }
    });
    part(MAP_BLOATED, 255, [] {});
    return out;
}

WorldLand MakeLand(const WorldPlace& place) {
    WorldLand land;
    MsProgress progress;
    const MapNames models = WorldListFiles(FIR, MODELS_END);
    bool isComplete = true;
    const auto readOutlines = [](const char16_t* model, ModelCollisionData& out) {
        if (FileNameToId(model) == BRIDGE)        // the others are outlined on the map itself
            out.points = WorldOutlineBridge();
        return true;
    };
    land.props[MAP_STRIPPED] = WriteProps(place);
    if (!PropsBloat(land.props[MAP_STRIPPED], models, progress, land.props[MAP_BLOATED], isComplete, readOutlines))
        FATAL("The practice props are unsound");
    land.zones[MAP_STRIPPED] = WriteZones(place);
    if (!ZnBloat(WORLD_RECT, land.zones[MAP_STRIPPED], land.zones[MAP_BLOATED]))
        FATAL("The practice plants are unsound");

    MapRecord map;
    map.params = {WORLD_RECT, place.type << 24};
    map.props = PropsImport(WORLD_RECT, land.props[MAP_BLOATED], models, true);
    map.zones = ZnImport(WORLD_RECT, land.zones[MAP_BLOATED], WorldGetPlantFiles());
    for (const std::u16string& name : WorldGetPlantFiles())          // there is no archive yet
        if (const u32 model = FileNameToId(name.c_str()); model == FIR || model == OAK)
            map.zones->singles[name].blockingRadius = WorldGetObstacle(model).radius;
        else
            map.zones->singles[name];
    map.collision = std::make_unique<Collision>(OutlineProps(place));
    std::vector<ZnPlacement> plants;              // which stand on the ground, and throw their shadows on it
    for (u32 pass = 0; pass < 2; ++pass) {
        land.terrain[MAP_STRIPPED] = WriteGround(place, plants);
        land.terrain[MAP_BLOATED].Clear();
        if (!TrnDataBloat(WORLD_RECT, land.terrain[MAP_STRIPPED], progress, land.terrain[MAP_BLOATED]))
            FATAL("The practice ground is unsound");
        map.terrain =
            TrnImport(WORLD_RECT, place.type << 24, land.terrain[MAP_BLOATED], MeadowTextureNames(), progress);
        plants.clear();
        ZnCollectInstances(*map.zones, *map.terrain, 2, false, plants);
    }
    const auto bloatPaths = [&](u32 checksum) {
        land.paths[MAP_STRIPPED] = GroundWritePaths({{0, 0}}, checksum);
        land.paths[MAP_BLOATED].Clear();
        if (!PathBloat(map, land.paths[MAP_STRIPPED], progress, land.paths[MAP_BLOATED]))
            FATAL("The practice paths are unsound");
    };
    bloatPaths(0);
    bloatPaths(GroundPathChecksum(land.paths[MAP_BLOATED]));
    return land;
}

} // namespace

const WorldLand& WorldGetLand(const WorldPlace& place) {
    static std::map<std::tuple<WorldScene, MeadowHeightFunction*, f32>, WorldLand> lands;
    const auto [at, isNew] = lands.try_emplace({place.scene, place.height, place.water});
    if (isNew)
        at->second = MakeLand(place);
    return at->second;
}

TArray<u8> WorldWriteOutlines(const WorldPlace& place) { return WriteCollision(OutlineProps(place)); }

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
