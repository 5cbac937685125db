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

TArray<u8> WriteCameraBlockers(u32 variant, const WorldPlace& place) {
    TArray<u8> shipped = BeginChunk(0x53474854, u32(2)), out;
    MsChunkWriteTag(MAP_STRIPPED, 255, shipped);
    if (variant == MAP_STRIPPED)
        return shipped;
    const MapNames names = WorldListFiles(FIR, MODELS_END);
    std::vector<PropSummary> props;
    for (const WorldProp& prop : WorldPlaceProps(place))
        props.push_back({names[prop.model - FIR].c_str(), prop.PositionOnGround(place), prop.Forward(), {0, 0, -1},
                         prop.Scale(), u32(-1), 0});
    bool isComplete = true;
    const auto readBlockers = [](const char16_t* model, ModelCollisionShapes& blockers) {
        if (const u32 id = FileNameToId(model); id < SOLIDS_END)
            blockers = WorldListCameraBlockers(id);
        return true;
    };
    if (!StBloat(WORLD_RECT, shipped, props, out, isComplete, readBlockers))
        FATAL("The camera blockers of the practice map are invalid");
    return out;
}

// Writes the sky, the light, the fog, the water and the wind of a map. Each has a table, and places refer to its rows.
class EnvironmentWriter {
public:
    explicit EnvironmentWriter(const WorldPlace& place) : m_place(place) {}

    TArray<u8> Write() {
        MsWrite(m_out, u16(1));                   // the rows of skies are long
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
        const u32 nearDistance = isMist ? 100 : 900, farDistance = isMist ? 2200 : 5500;
        PutColor(isMist ? 0xA8B0A4 : m_place.fogColor);
        MsWrite(m_out, nearDistance);
        MsWrite(m_out, farDistance);
        MsWrite(m_out, s32(-1000));
        MsWrite(m_out, s32(-1000));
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
        constexpr u32 reflectsEverything = 7;
        PutBytes({1});
        MsWrite(m_out, reflectsEverything);
        MsWrite(m_out, -m_place.water);

        constexpr f32 waveHeight = 1, detailScrollSpeed = 1, patternScrollSpeed = 1, specularStrength = 0.6f;
        constexpr f32 spotSize = 0.4f;
        const f32 patternScale = isMist ? 1.6f : 1;
        const f32 detailScale = m_place.isStill ? 6 : patternScale;
        const f32 bumpStrength = m_place.isStill ? 0 : 1;
        const f32 fresnel = m_place.isStill ? 0 : 0.5f;
        for (f32 value : {waveHeight, detailScale, bumpStrength, detailScrollSpeed, patternScale, patternScrollSpeed,
                          fresnel, specularStrength, spotSize})
            MsWrite(m_out, value);

        const u32 absorption = 0xE0C0D8E8, pattern = isMist ? 0xA0486058 : 0x80486878;
        for (u32 argb : {absorption, pattern})
            MsWrite(m_out, m_place.water == NO_WATER ? 0 : argb);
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
        for (u32 table = 0; table < 8; ++table)
            MsWrite(m_out, u16(0));
        PutBytes({m_place.sunAngle});
    }

    // Writes which rows apply around the islet: the mist has its own fog, water and wind.
    void WriteLocalRows() {
        BeginTable(TAG_LOCAL, m_place.hasMist);
        if (!m_place.hasMist)
            return;
        constexpr u32 innerRadius = 200, outerRadius = 500;
        for (u16 row : {0, 0, 1, 0, 0, 0, 1, 1})
            MsWrite(m_out, row);
        MsWrite(m_out, Vec2i{s32(LANDING_ISLET.x), s32(LANDING_ISLET.y)});
        MsWrite(m_out, innerRadius);
        MsWrite(m_out, outerRadius);
    }

    const WorldPlace& m_place;
    TArray<u8> m_out = BeginChunk(0x92991030, u16(16));
};

// Writes the surf around the lake and its islet, or around the flooded green. It comes in from the left of its line.
TArray<u8> WriteShore(const WorldPlace& place) {
    constexpr u32 closed = 1, cornerCount = 40;
    std::vector<std::vector<Vec2>> lines;
    if (place.HasLake()) {
        lines = {WorldTraceLake(place.height, LAKE_MIDDLE, place.water),
                 WorldTraceIslet(place.height, LANDING_ISLET, place.water)};
        std::ranges::reverse(lines[1]);
    } else {
        std::vector<Vec2>& line = lines.emplace_back();
        for (u32 i = 0; i < cornerCount; ++i) {
            const f32 angle = TURN * f32(i) / cornerCount;
            line.push_back({330 * std::cos(angle), 330 * std::sin(angle)});
        }
    }
    TArray<u8> out = BeginChunk(0x53484F52, u32(3));
    MsWrite(out, u32(lines.size()));
    for (const std::vector<Vec2>& line : lines) {
        MsWrite(out, closed);
        for (f32 value : {0.f, 1.f, 0.12f})       // height, opacity, frequency
            MsWrite(out, value);
        MsWrite(out, u32(line.size()));
        for (const Vec2& point : line)
            MsWrite(out, point);
        MsWrite(out, u32(0));
    }
    MsChunkWriteTag(MAP_BLOATED, 255, out);
    return out;
}

// Writes the light of the lamps, which falls on the ground and on nearby props.
TArray<u8> WriteLights(const WorldPlace& place) {
    constexpr u32 fullRadius = 0, radius = 360;
    constexpr u8 brightness = 147;                // makes the light 4.5 times as bright as its colour; 128 is dark
    TArray<u8> lights;
    u16 count = 0;
    for (const WorldProp& prop : WorldPlaceProps(place)) {
        if (prop.model != LAMP)
            continue;
        const Vec3 position = prop.PositionOnGround(place);
        for (f32 value : {position.x, position.y, position.z - LAMP_HEIGHT})
            MsWrite(lights, s32(value));
        for (u32 value : {fullRadius, radius})
            MsWrite(lights, value);
        MsWrite(lights, std::array<u8, 4>{0x58, 0xA0, 0xFF, brightness});     // blue, green, red
        ++count;
    }
    TArray<u8> out = BeginChunk(0x4554494C, u8(2));
    MsWrite(out, count);
    out.AddMany(lights.Data(), lights.Count());
    return out;
}

// Writes two crossing planes inside the great hall, which hide what is behind them.
TArray<u8> WriteOccluders(const WorldPlace& place) {
    constexpr f32 bottomRadius = HALL_FORM.walls * 0.9f, topRadius = HALL_FORM.roof * 0.45f,
                  height = HALL_FORM.eaves + 60;
    const f32 ground = place.height(GREAT_HALL_PLACE);
    const bool hasHall = place.scene == WorldScene::Hall;
    TArray<u8> out = BeginChunk(0x46554342, u32(1));
    MsWrite(out, u8(0));
    MsWrite(out, u16(hasHall ? 2 : 0));
    for (u32 i = 0; i < 2 && hasHall; ++i) {
        const Vec2 along = i ? Vec2{0, 1} : Vec2{1, 0};
        MsWrite(out, u8(4));
        MsWrite(out, u32(0));
        for (const auto& [distance, altitude] :
             {std::pair{-bottomRadius, 0.f}, {-topRadius, height}, {topRadius, height}, {bottomRadius, 0.f}}) {
            const Vec2 position = GREAT_HALL_PLACE + along * distance;
            MsWrite(out, Vec3{position.x, position.y, ground - altitude});
        }
    }
    MsWrite(out, u8(255));
    return out;
}

// Writes the sounds of the whole map, and the surf at the lake.
TArray<u8> WriteSound(const WorldPlace& place) {
    enum Tag : u8 { TAG_DEFAULT, TAG_SOURCES };
    enum File : u16 { MUSIC_FILE, AMBIENCE_FILE, SURF_FILE };       // in the order of the chunk's list of files
    TArray<u8> out = BeginChunk(0x6D736E64, u32(2));
    MsWrite(out, TAG_DEFAULT);
    MsWrite(out, AMBIENCE_FILE);
    MsWrite(out, MUSIC_FILE);
    MsWrite(out, TAG_SOURCES);
    MsWrite(out, u16(place.HasLake()));
    if (place.HasLake()) {
        constexpr u32 innerRadius = 1900, outerRadius = 2400, middleRadius = 2000;
        MsWrite(out, SURF_FILE);
        MsWrite(out, NO_FILE);
        MsWrite(out, Vec2i{s32(LANDING_BRIDGE.x) - 1800, s32(LANDING_BRIDGE.y)});
        for (u32 radius : {innerRadius, outerRadius, middleRadius})
            MsWrite(out, radius);
    }
    return out;
}

// Writes what wet ground and metal reflect: the sky with the sunset in the west, above dark land.
TArray<u8> WriteReflection(const WorldPlace& place) {
    constexpr u32 side = 64, isForCharacters = 1;
    const Vec3 sun = {-std::cos(TURN * f32(place.sunAngle) / 256), 0, -std::sin(TURN * f32(place.sunAngle) / 256)};
    const ArtFile cube = ArtComputeCube(side, [&](const Vec3& direction) {
        const f32 up = -direction.z, sunlight = std::max(Vec3Dot(direction, sun), 0.f);
        const ArtColor sky = ArtMix(ArtRgb(place.fogColor), ArtRgb(place.sky.zenith), std::clamp(up * 1.4f, 0.f, 1.f));
        return up < 0 ? ArtMix(ArtRgb(place.fogColor), ArtRgb(0x202418), std::min(0.4f - up * 4, 1.f))
                      : ArtMix(sky, ArtRgb(place.sunColor), std::pow(sunlight, 12.f));
    });
    TArray<u8> out = BeginChunk(0x45425543, u32(2));
    MsChunkWriteTag(MAP_STRIPPED, 0, out);
    MsWrite(out, u16(1));
    MsWrite(out, u32(cube.size()));
    MsWrite(out, Vec3{0, 0, place.height({0, 0})});
    MsWrite(out, isForCharacters);
    out.AddMany(cube.data(), u32(cube.size()));
    MsChunkWriteTag(MAP_STRIPPED, 255, out);
    return out;
}

enum ChunkType : u32 {
    CHUNK_HEADER = 0, CHUNK_TERRAIN = 2, CHUNK_ZONES = 3, CHUNK_PROPS = 4, CHUNK_WATER = 6, CHUNK_PATHS = 8,
    CHUNK_ENVIRONMENT = 9, CHUNK_PARAMETERS = 12, CHUNK_COLLISION = 14, CHUNK_LIGHTS = 15, CHUNK_SHORE = 16,
    CHUNK_CAMERA_BLOCKERS = 17, CHUNK_SOUND = 18, CHUNK_REFLECTION = 19, CHUNK_OCCLUDERS = 21,
    CHUNK_FILES = 0x01000000,                     // added to another type: the list of files that the chunk refers to
};
constexpr u32 MakeChunkId(u32 type, u32 variant) { return type | variant << 28; }

std::vector<u8> WriteMap(u32 variant, const WorldPlace& place) {
    const WorldLand& land = WorldGetLand(place);
    const HandlePtr<HRiff> riff(RiffCreate(3));
    const auto add = [&](u32 type, const TArray<u8>& body) {
        const u32 id = MakeChunkId(type, variant);
        RiffBeginChunkWrite(riff.get(), id).AddMany(body.Data(), body.Count());
        RiffEndChunkWrite(riff.get(), id);
    };
    const auto addNames = [&](u32 type, const MapNames& names) {
        TArray<u8> list;
        MapPathWrite(names, list);
        add(type | CHUNK_FILES, list);
    };
    const auto addFiles = [&](u32 type, u32 first, u32 end) { addNames(type, WorldListFiles(first, end)); };
    add(CHUNK_HEADER, WriteHeader());
    add(CHUNK_PARAMETERS, WriteParams(place));
    add(CHUNK_PROPS, land.props[variant]);
    addFiles(CHUNK_PROPS, FIR, MODELS_END);
    add(CHUNK_ZONES, land.zones[variant]);
    addNames(CHUNK_ZONES, WorldGetPlantFiles());
    add(CHUNK_COLLISION, WorldWriteOutlines(place));
    add(CHUNK_TERRAIN, land.terrain[variant]);
    MapNames groundTextures = MeadowTextureNames();
    if (place.HasLake())
        groundTextures.insert(groundTextures.begin(), FileIdToName(RIPPLES).text);
    addNames(CHUNK_TERRAIN, groundTextures);
    if (place.isStill)
        addFiles(CHUNK_WATER, FIRST_WAVE, FIRST_WAVE + WAVES);
    add(CHUNK_PATHS, land.paths[variant]);
    add(CHUNK_ENVIRONMENT, EnvironmentWriter(place).Write());
    MapNames textures = WorldListFiles(SKY_TEXTURE, PROP_IMAGE);
    textures[0] = FileIdToName(place.sky.file).text;
    textures.push_back(FileIdToName(WATER_TEXTURE).text);
    addNames(CHUNK_ENVIRONMENT, textures);
    add(CHUNK_LIGHTS, WriteLights(place));
    add(CHUNK_OCCLUDERS, WriteOccluders(place));
    if (place.water != NO_WATER) {
        add(CHUNK_SHORE, WriteShore(place));
        addFiles(CHUNK_SHORE, FOAM_TEXTURE, FOAM_TEXTURE + 1);
    }
    if (place.HasLake())
        add(CHUNK_REFLECTION, WriteReflection(place));
    add(CHUNK_CAMERA_BLOCKERS, WriteCameraBlockers(variant, place));
    add(CHUNK_SOUND, WriteSound(place));
    const bool isHall = place.scene == WorldScene::Hall;
    addNames(CHUNK_SOUND, {FileIdToName(isHall ? MUSIC_HALL : MUSIC_MEADOW).text,
                     FileIdToName(isHall ? SOUND_HALL : SOUND_MEADOW).text, FileIdToName(SOUND_SURF).text});
    TArray<u8> out;
    RiffWrite(riff.get(), out);
    return {out.Data(), out.Data() + out.Count()};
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

std::vector<u8> WorldWriteShipped() { return WriteMap(MAP_STRIPPED, GREEN); }
std::vector<u8> WorldWriteFlooded(f32 level, bool isStill) {
    WorldPlace place = GREEN;
    place.water = -level;
    place.isStill = isStill;
    return WriteMap(MAP_BLOATED, place);
}
std::vector<u8> WorldWriteOfType(u32 type) {
    WorldPlace place = GREEN;
    place.type = type;
    return WriteMap(MAP_BLOATED, place);
}

void ContentAddWorld(std::vector<ContentFile>& files) {
    WorldAddTextures(files);
    WorldAddModels(files);
    MeadowAddTextures(files);
    for (const auto& [map, place] : {std::pair{WORLD_MAP, &GREEN}, {TOWN_MAP, &TOWN}, {CAMP_MAP, &CAMP},
                                     {HALL_MAP, &HALL}, {LANDING_MAP, &LANDING}}) {
        files.push_back({{map}, WriteMap(MAP_BLOATED, *place), 1});
        files.push_back({{map}, WriteMap(MAP_STRIPPED, *place)});
    }
}
