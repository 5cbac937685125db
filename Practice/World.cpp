#include "Practice/World.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Riff.h"
#include "Engine/Map/MapPath.h"
#include "Engine/Services/MsChunk.h"
#include "Practice/ArtPainting.h"
#include "Practice/SoundFiles.h"
#include "Practice/WorldLand.h"

namespace {

// The chunks of a map begin with a signature and a version. The functions that read them, in Engine/Map, Engine/Env and
// Engine/Terrain, describe their formats.
constexpr u16 NO_FILE = 0xFFFF;

// The type of the version differs between chunks, because it also determines how many bytes the version has.
template <typename Version>
TArray<u8> BeginChunk(u32 signature, Version version) {
    TArray<u8> out;
    MsWrite(out, signature);
    MsWrite(out, version);
    return out;
}

TArray<u8> WriteHeader() { return BeginChunk(0x39871124, u32(3)); }

TArray<u8> WriteParams(const WorldPlace& place) {
    TArray<u8> out = BeginChunk(0x5943EEEF, u8(2));
    MsWrite(out, WORLD_RECT);
    MsWrite(out, place.type << 24 | (place.HasLake() ? u32(MAP_FLAG_SHINE) : 0));
    for (u32 value : {0x507261u, 0x637469u, 0x6365u, 1u})
        MsWrite(out, value);
    return out;
}

// Writes an empty list of the shapes that block the camera. The client computes them from the models of the props.
TArray<u8> WriteCameraBlockers() {
    constexpr u32 signature = 0x53474854, version = 2;
    constexpr u8  tagEnd = 255;
    TArray<u8> out = BeginChunk(signature, version);
    MsChunkWriteTag(MAP_STRIPPED, tagEnd, out);
    return out;
}

// Writes the sky, the light, the fog, the water and the wind of a map. Each has a table, and places refer to its rows.
class EnvironmentWriter {
public:
    explicit EnvironmentWriter(const WorldPlace& place) : m_place(place) {}

    TArray<u8> Write() {
        constexpr u16 hasLongSkyRows = 1;
        MsWrite(m_out, hasLongSkyRows);
        WriteClouds();
        WritePostProcessing();
        WriteTableWithMist(TAG_FOG, &EnvironmentWriter::WriteFogRow);
        WriteLight();
        BeginTable(TAG_NAME, 1);
        MsWrite(m_out, NO_FILE);
        WriteSky();
        WriteTableWithMist(TAG_WATER, &EnvironmentWriter::WriteWaterRow);
        WriteTableWithMist(TAG_WIND, &EnvironmentWriter::WriteWindRow);
        WriteDefaultRows();
        WriteLocalRows();
        BeginTable(TAG_TAGS, 0);
        MsWrite(m_out, TAG_END);
        return std::move(m_out);
    }

private:
    enum File : u16 { SKY_FILE, HIGH_CLOUDS_FILE, SUN_FILE, CLOUDS_FILE, WATER_FILE };
    enum Tag : u8 {
        TAG_CLOUDS, TAG_POST, TAG_FOG, TAG_LIGHT, TAG_NAME, TAG_SKY, TAG_WATER, TAG_WIND, TAG_DEFAULT, TAG_LOCAL,
        TAG_TAGS = 11, TAG_END = 255,
    };
    static constexpr u32 TABLE_COUNT = TAG_DEFAULT;            // the tags before this one belong to tables

    void PutBytes(std::initializer_list<u32> values) {
        for (u32 value : values)
            MsWrite(m_out, u8(value));
    }
    void PutColor(u32 rgb) { PutBytes({rgb, rgb >> 8, rgb >> 16}); }

    void BeginTable(Tag tag, u16 rowCount) {
        MsWrite(m_out, tag);
        MsWrite(m_out, rowCount);
    }
    // Writes a table with a second row for the mist, if the place has mist.
    void WriteTableWithMist(Tag tag, void (EnvironmentWriter::*writeRow)(bool isMist)) {
        BeginTable(tag, m_place.hasMist ? 2 : 1);
        (this->*writeRow)(false);
        if (m_place.hasMist)
            (this->*writeRow)(true);
    }

    void WriteClouds() {
        BeginTable(TAG_CLOUDS, 1);
        PutBytes({200, 0});
        MsWrite(m_out, u32(2200));
        PutBytes({34, 128});
        MsWrite(m_out, u16(CLOUDS_FILE));
    }

    void WritePostProcessing() {
        BeginTable(TAG_POST, 1);
        PutBytes({10, 255, 0});
        PutColor(0xFFFFFF);
    }

    void WriteFogRow(bool isMist) {
        struct { u32 color, nearDistance, farDistance; } fog = {m_place.fogColor, 900, 5500};
        if (isMist)
            fog = {0xA8B0A4, 100, 2200};
        constexpr s32 hazeStart = -1000, hazeEnd = -1000;           // heights
        PutColor(fog.color);
        MsWrite(m_out, fog.nearDistance);
        MsWrite(m_out, fog.farDistance);
        MsWrite(m_out, hazeStart);
        MsWrite(m_out, hazeEnd);
    }

    void WriteLight() {
        const u32 divisor = m_place.type < 3 ? 1 : 2;          // the client doubles the light from type 3 on
        BeginTable(TAG_LIGHT, 1);
        PutColor(0x8C98B0);
        PutBytes({200 / divisor});
        PutColor(m_place.sunColor);
        PutBytes({210 / divisor});
    }

    void WriteSky() {
        BeginTable(TAG_SKY, 1);
        PutBytes({240});
        for (u16 file : {u16(SKY_FILE), u16(HIGH_CLOUDS_FILE), NO_FILE, u16(SUN_FILE)})
            MsWrite(m_out, file);
        PutBytes({m_place.hazeHeight});
        for (u16 speed : {33'500, 32'768})
            MsWrite(m_out, speed);
        PutBytes({60, 0});
    }

    // Writes the fields of an EnvWaterPart.
    void WriteWaterRow(bool isMist) {
        constexpr u8  kind = 1;
        constexpr u32 reflectsEverything = 7;
        MsWrite(m_out, kind);
        MsWrite(m_out, reflectsEverything);
        MsWrite(m_out, -m_place.water);           // the level, with up as positive

        struct Waves {
            f32 waveHeight = 1, detailScale = 1, bumpStrength = 1, detailScrollSpeed = 1, patternScale = 1,
                patternScrollSpeed = 1, fresnel = 0.5f, specularStrength = 0.6f, spotSize = 0.4f;
        } waves;
        if (isMist)
            waves.patternScale = waves.detailScale = 1.6f;
        if (m_place.isStill) {
            waves.detailScale = 6;
            waves.bumpStrength = 0;
            waves.fresnel = 0;
        }
        MsWrite(m_out, waves);

        struct { u32 absorption, pattern; } colors = {0xE0C0D8E8, isMist ? 0xA0486058 : 0x80486878};
        if (m_place.water == NO_WATER)
            colors = {0, 0};
        MsWrite(m_out, colors);
        MsWrite(m_out, WATER_FILE);
        MsWrite(m_out, NO_FILE);
    }

    void WriteWindRow(bool isMist) {
        if (isMist)
            PutBytes({236, 0, 100, 110});
        else
            PutBytes({20, 0, 60, 40});
    }

    // Writes which row of each table applies to the whole map.
    void WriteDefaultRows() {
        MsWrite(m_out, TAG_DEFAULT);
        for (u32 table = 0; table < TABLE_COUNT; ++table)
            MsWrite(m_out, u16(0));
        PutBytes({m_place.sunAngle});
    }

    // Writes which rows apply around the islet: the mist has its own fog, water and wind.
    void WriteLocalRows() {
        BeginTable(TAG_LOCAL, m_place.hasMist);
        if (!m_place.hasMist)
            return;
        constexpr u32 innerRadius = 200, outerRadius = 500;
        std::array<u16, TABLE_COUNT> rows = {};
        rows[TAG_FOG] = rows[TAG_WATER] = rows[TAG_WIND] = 1;
        MsWrite(m_out, rows);
        MsWrite(m_out, Vec2i{s32(LANDING_ISLET.x), s32(LANDING_ISLET.y)});
        MsWrite(m_out, innerRadius);
        MsWrite(m_out, outerRadius);
    }

    const WorldPlace& m_place;
    TArray<u8> m_out = BeginChunk(0x92991030, u16(16));
};

// Returns the closed lines along which there is surf: around the lake and its islet, or around the flooded green. The
// surf comes in from the left of its line. So the line around the islet goes in the opposite direction.
std::vector<std::vector<Vec2>> TraceShores(const WorldPlace& place) {
    if (place.HasLake()) {
        const std::vector<Vec2> lake = WorldTraceLake(place.height, LAKE_MIDDLE, place.water);
        std::vector<Vec2> islet = WorldTraceIslet(place.height, LANDING_ISLET, place.water);
        std::ranges::reverse(islet);
        return {lake, islet};
    }
    constexpr u32 cornerCount = 40;
    constexpr f32 floodRadius = 330;
    std::vector<Vec2> flood;
    for (u32 i = 0; i < cornerCount; ++i) {
        const f32 angle = TURN * f32(i) / cornerCount;
        flood.push_back({floodRadius * std::cos(angle), floodRadius * std::sin(angle)});
    }
    return {flood};
}

// Writes the surf.
TArray<u8> WriteShore(const WorldPlace& place) {
    constexpr u32 signature = 0x53484F52, version = 3, closed = 1, foamTexture = 0;
    constexpr f32 height = 0, opacity = 1, frequency = 0.12f;
    constexpr u8  tagEnd = 255;
    const std::vector<std::vector<Vec2>> shores = TraceShores(place);
    TArray<u8> out = BeginChunk(signature, version);
    MsWrite(out, u32(shores.size()));
    for (const std::vector<Vec2>& shore : shores) {
        MsWrite(out, closed);
        MsWrite(out, height);
        MsWrite(out, opacity);
        MsWrite(out, frequency);
        MsWrite(out, u32(shore.size()));
        for (const Vec2& point : shore)
            MsWrite(out, point);
        MsWrite(out, foamTexture);
    }
    MsChunkWriteTag(MAP_BLOATED, tagEnd, out);
    return out;
}

// Writes the light of the lamps, which falls on the ground and on nearby props.
TArray<u8> WriteLights(const WorldPlace& place) {
    constexpr u32 signature = 0x4554494C, fullRadius = 0, radius = 360;
    constexpr u8 version = 2;
    constexpr u8 brightness = 147;                // makes the light 4.5 times as bright as its colour; 128 is dark
    struct Light { s32 x, y, z; u32 fullRadius, radius; u8 blue, green, red, brightness; };
    std::vector<Light> lights;
    for (const WorldProp& prop : WorldPlaceProps(place)) {
        if (prop.model != LAMP)
            continue;
        const Vec3 foot = prop.PositionOnGround(place);
        lights.push_back({.x = s32(foot.x), .y = s32(foot.y), .z = s32(foot.z - LAMP_HEIGHT), .fullRadius = fullRadius,
                          .radius = radius, .blue = 0x58, .green = 0xA0, .red = 0xFF, .brightness = brightness});
    }
    TArray<u8> out = BeginChunk(signature, version);
    MsWrite(out, u16(lights.size()));
    for (const Light& light : lights)
        MsWrite(out, light);
    return out;
}

// Returns the corners of an upright plane through the middle of the great hall. Like the roof, it is narrower at the
// top.
std::array<Vec3, 4> MakeHallPlane(const WorldPlace& place, const Vec2& direction) {
    constexpr f32 bottomRadius = HALL_FORM.walls * 0.9f, topRadius = HALL_FORM.roof * 0.45f;
    constexpr f32 height = HALL_FORM.eaves + 60;
    const f32 ground = place.height(GREAT_HALL_PLACE);
    const auto makeCorner = [&](f32 distance, f32 altitude) {
        const Vec2 position = GREAT_HALL_PLACE + direction * distance;
        return Vec3{position.x, position.y, ground - altitude};
    };
    return {makeCorner(-bottomRadius, 0), makeCorner(-topRadius, height), makeCorner(topRadius, height),
            makeCorner(bottomRadius, 0)};
}

// Writes two crossing planes inside the great hall, which hide what is behind them. Other maps have none.
TArray<u8> WriteOccluders(const WorldPlace& place) {
    constexpr u32 signature = 0x46554342, version = 1, unused = 0;
    enum Tag : u8 { TAG_PLANES = 0, TAG_END = 255 };
    std::vector<std::array<Vec3, 4>> planes;
    if (place.scene == WorldScene::Hall)
        planes = {MakeHallPlane(place, {1, 0}), MakeHallPlane(place, {0, 1})};
    TArray<u8> out = BeginChunk(signature, version);
    MsWrite(out, TAG_PLANES);
    MsWrite(out, u16(planes.size()));
    for (const std::array<Vec3, 4>& corners : planes) {
        MsWrite(out, u8(corners.size()));
        MsWrite(out, unused);
        MsWrite(out, corners);
    }
    MsWrite(out, TAG_END);
    return out;
}

// Writes the sounds of the whole map, and the surf at the lake.
TArray<u8> WriteSound(const WorldPlace& place) {
    enum Tag : u8 { TAG_DEFAULT, TAG_SOURCES };
    enum File : u16 { MUSIC_FILE, AMBIENCE_FILE, SURF_FILE };       // in the order of the chunk's list of files
    constexpr u32 signature = 0x6D736E64, version = 2;
    TArray<u8> out = BeginChunk(signature, version);
    MsWrite(out, TAG_DEFAULT);
    MsWrite(out, AMBIENCE_FILE);
    MsWrite(out, MUSIC_FILE);
    MsWrite(out, TAG_SOURCES);
    MsWrite(out, u16(place.HasLake()));
    if (place.HasLake()) {
        // The volume changes between the inner and the outer radius. If the source had music, it would play within the
        // middle radius.
        constexpr u32 innerRadius = 1900, outerRadius = 2400, middleRadius = 2000;
        const Vec2i middle = {s32(LANDING_BRIDGE.x) - 1800, s32(LANDING_BRIDGE.y)};     // beyond the lake's middle
        MsWrite(out, SURF_FILE);
        MsWrite(out, NO_FILE);
        MsWrite(out, middle);
        MsWrite(out, innerRadius);
        MsWrite(out, outerRadius);
        MsWrite(out, middleRadius);
    }
    return out;
}

// Returns the colour in a direction: dark land below the horizon, and the sky with the sunset in the west above it.
ArtColor GetReflectedColor(const WorldPlace& place, const Vec3& direction) {
    const ArtColor horizon = ArtRgb(place.fogColor), land = ArtRgb(0x202418);
    const f32 up = -direction.z;
    if (up < 0)
        return ArtMix(horizon, land, std::min(0.4f - up * 4, 1.f));
    const Vec3 sun = {-std::cos(place.SunAngle()), 0, -std::sin(place.SunAngle())};
    const f32 sunlight = std::max(Vec3Dot(direction, sun), 0.f);
    const ArtColor sky = ArtMix(horizon, ArtRgb(place.sky.zenith), std::clamp(up * 1.4f, 0.f, 1.f));
    return ArtMix(sky, ArtRgb(place.sunColor), std::pow(sunlight, 12.f));
}

// Writes what wet ground and metal reflect.
TArray<u8> WriteReflection(const WorldPlace& place) {
    constexpr u32 signature = 0x45425543, version = 2, side = 64, isForCharacters = 1;
    constexpr u16 cubeCount = 1;
    enum Tag : u8 { TAG_CUBES = 0, TAG_END = 255 };
    const ArtFile cube =
        ArtComputeCube(side, [&](const Vec3& direction) { return GetReflectedColor(place, direction); });
    TArray<u8> out = BeginChunk(signature, version);
    MsChunkWriteTag(MAP_STRIPPED, TAG_CUBES, out);
    MsWrite(out, cubeCount);
    MsWrite(out, u32(cube.size()));
    MsWrite(out, Vec3{0, 0, place.height({0, 0})});
    MsWrite(out, isForCharacters);
    out.AddMany(cube.data(), u32(cube.size()));
    MsChunkWriteTag(MAP_STRIPPED, TAG_END, out);
    return out;
}

enum ChunkType : u32 {
    CHUNK_HEADER = 0, CHUNK_TERRAIN = 2, CHUNK_ZONES = 3, CHUNK_PROPS = 4, CHUNK_WATER = 6, CHUNK_PATHS = 8,
    CHUNK_ENVIRONMENT = 9, CHUNK_PARAMETERS = 12, CHUNK_COLLISION = 14, CHUNK_LIGHTS = 15, CHUNK_SHORE = 16,
    CHUNK_CAMERA_BLOCKERS = 17, CHUNK_SOUND = 18, CHUNK_REFLECTION = 19, CHUNK_OCCLUDERS = 21,
    CHUNK_FILES = 0x01000000,                     // added to another type: the list of files that the chunk refers to
};
constexpr u32 MakeChunkId(u32 type, u32 variant) { return type | variant << 28; }

// Collects the chunks of a map file. The lists of files belong to the chunks of the same type.
class MapWriter {
public:
    void Add(u32 type, const TArray<u8>& chunk) {
        const u32 id = MakeChunkId(type, MAP_STRIPPED);
        RiffBeginChunkWrite(m_riff.get(), id).AddMany(chunk.Data(), chunk.Count());
        RiffEndChunkWrite(m_riff.get(), id);
    }
    void AddNames(u32 type, const MapNames& names) {
        TArray<u8> list;
        MapPathWrite(names, list);
        Add(type | CHUNK_FILES, list);
    }
    // Adds the names of the files from `first` up to, but not including, `end`.
    void AddFiles(u32 type, u32 first, u32 end) { AddNames(type, WorldListFiles(first, end)); }

    std::vector<u8> Write() {
        TArray<u8> file;
        RiffWrite(m_riff.get(), file);
        return {file.Data(), file.Data() + file.Count()};
    }

private:
    static constexpr u32 containerVersion = 3;
    const HandlePtr<HRiff> m_riff{RiffCreate(containerVersion)};
};

// Adds the ground and everything that stands on it.
void AddLand(MapWriter& map, const WorldPlace& place) {
    const WorldLand land = WorldMakeLand(place);
    map.Add(CHUNK_PROPS, land.props);
    map.AddFiles(CHUNK_PROPS, FIR, MODELS_END);
    map.Add(CHUNK_ZONES, land.zones);
    map.AddNames(CHUNK_ZONES, WorldGetPlantFiles());
    map.Add(CHUNK_COLLISION, WorldWriteOutlines(place));
    map.Add(CHUNK_TERRAIN, land.terrain);
    MapNames groundTextures = MeadowTextureNames();
    if (place.HasLake())
        groundTextures.insert(groundTextures.begin(), FileIdToName(RIPPLES).text);
    map.AddNames(CHUNK_TERRAIN, groundTextures);
    if (place.isStill)
        map.AddFiles(CHUNK_WATER, FIRST_WAVE, FIRST_WAVE + WAVES);
    map.Add(CHUNK_PATHS, land.paths);
}

// Adds the sky, the light and the water.
void AddEnvironment(MapWriter& map, const WorldPlace& place) {
    map.Add(CHUNK_ENVIRONMENT, EnvironmentWriter(place).Write());
    MapNames textures = WorldListFiles(SKY_TEXTURE, PROP_IMAGE);
    textures[0] = FileIdToName(place.sky.file).text;            // some places have a sky of their own
    textures.push_back(FileIdToName(WATER_TEXTURE).text);
    map.AddNames(CHUNK_ENVIRONMENT, textures);
    map.Add(CHUNK_LIGHTS, WriteLights(place));
    map.Add(CHUNK_OCCLUDERS, WriteOccluders(place));
    if (place.water != NO_WATER) {
        map.Add(CHUNK_SHORE, WriteShore(place));
        map.AddFiles(CHUNK_SHORE, FOAM_TEXTURE, FOAM_TEXTURE + 1);
    }
    if (place.HasLake())
        map.Add(CHUNK_REFLECTION, WriteReflection(place));
}

void AddSound(MapWriter& map, const WorldPlace& place) {
    const bool isHall = place.scene == WorldScene::Hall;
    const u32 music = isHall ? MUSIC_HALL : MUSIC_MEADOW, ambience = isHall ? SOUND_HALL : SOUND_MEADOW;
    map.Add(CHUNK_SOUND, WriteSound(place));
    map.AddNames(CHUNK_SOUND,
                 {FileIdToName(music).text, FileIdToName(ambience).text, FileIdToName(SOUND_SURF).text});
}

std::vector<u8> WriteMap(const WorldPlace& place) {
    MapWriter map;
    map.Add(CHUNK_HEADER, WriteHeader());
    map.Add(CHUNK_PARAMETERS, WriteParams(place));
    AddLand(map, place);
    AddEnvironment(map, place);
    map.Add(CHUNK_CAMERA_BLOCKERS, WriteCameraBlockers());
    AddSound(map, place);
    return map.Write();
}

} // namespace

PathPtr WorldReadPaths(std::span<const u8> map) {
    if (map.empty() || !RiffGetVersion(u32(map.size()), map.data()))
        return nullptr;
    const HandlePtr<HRiff> riff(RiffOpen(0, u32(map.size()), map.data()));
    constexpr u32 id = MakeChunkId(CHUNK_PATHS, MAP_BLOATED);
    u32 size;
    const u8* paths = RiffLockChunk(riff.get(), id, &size);
    if (!paths)
        return nullptr;
    MsProgress progress;
    PathPtr context = PathImport({}, {paths, size}, progress);
    RiffUnlockChunk(riff.get(), id);
    return context;
}

std::vector<u8> WorldWriteMap() { return WriteMap(GREEN); }
std::vector<u8> WorldWriteFlooded(f32 level, bool isStill) {
    WorldPlace place = GREEN;
    place.water = -level;
    place.isStill = isStill;
    return WriteMap(place);
}
std::vector<u8> WorldWriteOfType(u32 type) {
    WorldPlace place = GREEN;
    place.type = type;
    return WriteMap(place);
}

void ContentAddWorld(std::vector<ContentFile>& files) {
    WorldAddTextures(files);
    WorldAddModels(files);
    MeadowAddTextures(files);
    for (const auto& [map, place] : {std::pair{WORLD_MAP, &GREEN}, {TOWN_MAP, &TOWN}, {CAMP_MAP, &CAMP},
                                     {HALL_MAP, &HALL}, {LANDING_MAP, &LANDING}})
        files.push_back({{map}, WriteMap(*place)});
}
