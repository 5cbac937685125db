#include "Engine/Env/EnvInt.h"
#include "Base/rtl/Log.h"
#include "Engine/Services/GridWalker.h"
#include "Engine/Services/MsChunk.h"

// The Environment chunk: u32 0x92991030, u16 16 (the version), u16 (not 0 if each row of the sky table ends with a haze
// bias). These parts follow, each after its tag byte:
//     0 to 7   tables of settings, one for each part of an environment: u16 count, then the rows
//     8        the default environment, then u8 sun angle
//     9        local ones: u16 count, then {environment    s32 x, y    u32 inner, outer radius}
//     11       tags: u16 count, then {u16 tag    u16 environment, 0xFFFF for the default one    u8 1: hidden}
//     12       outlines, optional: u16 count, then {u8 corners    u16 environment    f32 x, y of each corner}
//     255      end
// An environment is stored as eight u16 row numbers, one for each table. With row 0, it doesn't set that part. Names
// are indices in the chunk's list of files.

namespace {

constexpr u32 SIGNATURE = 0x92991030;
constexpr u16 VERSION = 16;
enum Tag : u8 {
    TAG_CLOUDS, TAG_POST, TAG_FOG, TAG_LIGHT, TAG_NAME, TAG_SKY, TAG_WATER, TAG_WIND, TAG_DEFAULT, TAG_LOCAL,
    TAG_TAGS = 11, TAG_OUTLINES = 12, TAG_END = 255,
};
constexpr u32 TABLE_COUNT = 8;
constexpr u16 FILE_DEFAULT_INDEX = 0xFFFF;        // ENV_DEFAULT in memory
constexpr u32 MAX_WATER_KIND = 3;
constexpr f32 ANGLE_STEP = TURN / 256, SPEED_STEP = 1000.0f / 256;
constexpr f32 QUARTER_TURN = TURN / 4;

struct Table {
    std::span<const u8> rows;
    u32 rowSize = 0, count = 0;
};
using Tables = Table[TABLE_COUNT];

f32 ReadFraction(MsReader& row) { return f32(row.Get<u8>()) / 256; }

void Decode(EnvCloudPart& part, MsReader& row, const MapNames& names) {
    part.opacity = ReadFraction(row);
    part.fadeBand = ReadFraction(row);
    part.height = f32(row.Get<u32>());
    part.textureScale = ReadFraction(row) * 15 + 1;
    part.scrollSpeed = ReadFraction(row);
    part.texture.clear();
    if (const char16_t* name = MapNameAt(names, row.Get<u16>()))
        part.texture = name;
}

void Decode(EnvPostPart& part, MsReader& row) {
    part.bloom = ReadFraction(row);
    part.saturation = ReadFraction(row);
    part.tintAmount = ReadFraction(row);
    part.tint = MsReadColor(row);
}

void Decode(EnvFogPart& part, MsReader& row) {
    part.color = MsReadColor(row);
    part.start = f32(row.Get<u32>());
    part.end = f32(row.Get<u32>());
    part.hazeStart = f32(row.Get<s32>());
    part.hazeEnd = f32(row.Get<s32>());
}

void Decode(EnvLightPart& part, MsReader& row) {
    part.ambientColor = MsReadColor(row);
    part.ambientIntensity = ReadFraction(row);
    part.sunColor = MsReadColor(row);
    part.sunIntensity = ReadFraction(row);
}

void Decode(EnvSkyPart& part, MsReader& row, const MapNames& names) {
    const auto readName = [&] {
        const char16_t* name = MapNameAt(names, row.Get<u16>());
        return std::u16string(name ? name : u"");
    };
    part.upperDomeScale = ReadFraction(row);
    for (std::u16string& layer : part.layers)
        layer = readName();
    part.sunTexture = readName();
    part.hazeHeight = ReadFraction(row);
    part.scrollSpeed = f32(row.Get<u16>()) / 32768 - 1;
    part.upperScrollSpeed = f32(row.Get<u16>()) / 32768 - 1;
    part.sunSize = ReadFraction(row);
    if (part.sunTexture.empty())
        part.sunSize = 0;
    part.hazeBias = row.BytesLeft() ? ReadFraction(row) : 0;    // see the top of this file
}

bool Decode(EnvWaterPart& part, MsReader& row, const MapNames& names) {
    part.kind = row.Get<u8>();
    part.reflectionFlags = row.Get<u32>() & (ENV_REFLECT_AGENTS | ENV_REFLECT_PROPS | ENV_REFLECT_TERRAIN);
    bool isFinite = true;
    for (f32* value : {&part.level, &part.waveHeight, &part.detailScale, &part.bumpStrength, &part.detailScrollSpeed,
                       &part.patternScale, &part.patternScrollSpeed, &part.fresnel, &part.specularStrength,
                       &part.spotSize}) {
        *value = row.Get<f32>();
        isFinite &= std::isfinite(*value);
    }
    part.absorption = row.Get<u32>();
    part.pattern = row.Get<u32>();
    for (std::u16string* texture : {&part.baseTexture, &part.bumpTexture}) {
        const char16_t* name = MapNameAt(names, row.Get<u16>());
        *texture = name ? name : u"";
    }
    return part.kind <= MAX_WATER_KIND && isFinite;
}

void Decode(EnvWindPart& part, MsReader& row) {
    part.azimuth = f32(row.Get<u8>()) * ANGLE_STEP;
    part.elevation = f32(row.Get<u8>()) * ANGLE_STEP;
    if (part.elevation > QUARTER_TURN)
        part.elevation -= 4 * QUARTER_TURN;
    part.gust = ReadFraction(row);
    part.speed = f32(row.Get<u8>()) * SPEED_STEP;
}

bool ReadTables(MsReader& reader, bool hasHazeBias, Tables& tables) {
    const u32 sizes[TABLE_COUNT] = {10, 6, 19, 8, 2, hasHazeBias ? 16u : 15u, 57, 4};           // of a row, in bytes
    for (u8 tag = 0; tag < TABLE_COUNT; ++tag) {
        if (!MsChunkExpectTag(MAP_STRIPPED, reader, tag))
            return false;
        tables[tag].rowSize = sizes[tag];
        tables[tag].count = reader.Get<u16>();
        tables[tag].rows = reader.Take(u64(tables[tag].count) * sizes[tag]);
    }
    return !reader.HasFailed();
}

// Returns false if a row number or the water is invalid.
bool ReadEnvironment(MsReader& reader, const Tables& tables, const MapNames& names, EnvRecord& out) {
    constexpr u32 flags[TABLE_COUNT] = {ENV_SETS_CLOUDS, ENV_SETS_POST,  ENV_SETS_FOG, ENV_SETS_LIGHT, 0,
                                        ENV_SETS_SKY,    ENV_SETS_WATER, ENV_SETS_WIND};
    MsReader rows[TABLE_COUNT];
    out.flags = 0;
    for (u32 table = 0; table < TABLE_COUNT; ++table) {
        const u32 row = reader.Get<u16>();
        if (reader.HasFailed() || row >= tables[table].count)
            return false;
        rows[table] = MsReader(tables[table].rows.subspan(size_t(row) * tables[table].rowSize, tables[table].rowSize));
        // With row 0, the environment doesn't set this part. The row is decoded anyway, but without the flag, its
        // values are ignored and the default environment's are used.
        if (row)
            out.flags |= flags[table];
    }
    EnvSettings& settings = out.settings;
    Decode(settings.clouds, rows[TAG_CLOUDS], names);
    Decode(settings.post, rows[TAG_POST]);
    Decode(settings.fog, rows[TAG_FOG]);
    Decode(settings.light, rows[TAG_LIGHT]);
    Decode(settings.sky, rows[TAG_SKY], names);
    Decode(settings.wind, rows[TAG_WIND]);
    return Decode(settings.water, rows[TAG_WATER], names);
}

// Reads the local environments. The file has no sun angle for them, so they start with the default environment's
// settings.
bool ReadLocal(EnvRecords& env, MsReader& reader, const Tables& tables, const MapNames& names) {
    const u32 count = reader.Get<u16>();
    for (u32 i = 0; i < count; ++i) {
        EnvRecord& record = *env.local.emplace_back(std::make_unique<EnvRecord>());
        record.settings = env.defaultEnv.settings;
        if (!ReadEnvironment(reader, tables, names, record))
            return false;
        record.centre.x = f32(reader.Get<s32>());
        record.centre.y = f32(reader.Get<s32>());
        const f32 inner = f32(reader.Get<u32>()), outer = f32(reader.Get<u32>());
        record.innerSquared = inner * inner;
        record.outerSquared = outer * outer;
    }
    return !reader.HasFailed();
}

// Ignores entries for environments that don't exist, and counts them in `invalidCount`.
bool ReadTags(EnvRecords& env, MsReader& reader, u32& invalidCount) {
    const u32 count = reader.Get<u16>();
    for (u32 i = 0; i < count && !reader.HasFailed(); ++i) {
        const u32 tag = reader.Get<u16>(), index = reader.Get<u16>();
        const bool isHidden = reader.Get<u8>() & 1;
        if (index == FILE_DEFAULT_INDEX) {
            env.tags.emplace(tag, ENV_DEFAULT);
        } else if (index < env.local.size()) {
            env.tags.emplace(tag, s32(index));
            env.local[index]->isHidden = isHidden;
        } else {
            ++invalidCount;
        }
    }
    return !reader.HasFailed();
}

// Replaces the circles of some local environments by outlines. Outlines with fewer than three corners are ignored.
bool ReadOutlines(EnvRecords& env, MsReader& reader, u32& invalidCount) {
    constexpr size_t minCorners = 3;
    const u32 count = reader.Get<u16>();
    for (u32 i = 0; i < count && !reader.HasFailed(); ++i) {
        const u32 cornerCount = reader.Get<u8>(), index = reader.Get<u16>();
        const std::vector<Vec2> corners = reader.GetMany<Vec2>(cornerCount);
        const bool isFinite = std::all_of(corners.begin(), corners.end(), [](const Vec2& corner) {
            return std::isfinite(corner.x) && std::isfinite(corner.y);
        });
        if (!isFinite || index >= env.local.size())
            ++invalidCount;
        else                                      // long outlines are split into several entries
            env.local[index]->outline.insert(env.local[index]->outline.end(), corners.begin(), corners.end());
    }
    for (const auto& record : env.local) {
        std::vector<Vec2>& outline = record->outline;
        if (outline.size() >= minCorners) {
            PolygonBoundingCircle(outline, record->centre, record->outerSquared);
        } else if (!outline.empty()) {
            ++invalidCount;
            outline.clear();
        }
    }
    return !reader.HasFailed();
}

} // namespace

// Reads the parts in the order of the file. Returns false if one of them is corrupt.
bool EnvDataRead(EnvRecords& env, std::span<const u8> data, const MapNames& names) {
    MsReader reader(data);
    if (reader.Get<u32>() != SIGNATURE || reader.Get<u16>() != VERSION)
        return false;
    const bool hasHazeBias = reader.Get<u16>() != 0;
    const auto expectTag = [&](u8 tag) { return MsChunkExpectTag(MAP_STRIPPED, reader, tag); };
    Tables tables;
    if (!ReadTables(reader, hasHazeBias, tables))
        return false;

    if (!expectTag(TAG_DEFAULT) || !ReadEnvironment(reader, tables, names, env.defaultEnv))
        return false;
    env.defaultEnv.settings.light.sunAngle = f32(reader.Get<u8>()) * ANGLE_STEP;
    env.defaultEnv.flags = ENV_SETS_ALL;

    if (!expectTag(TAG_LOCAL) || !ReadLocal(env, reader, tables, names))
        return false;

    u32 invalidCount = 0;
    if (!expectTag(TAG_TAGS) || !ReadTags(env, reader, invalidCount))
        return false;

    // The outlines are optional.
    u8 tag = reader.Get<u8>();
    if (tag == TAG_OUTLINES) {
        if (!ReadOutlines(env, reader, invalidCount))
            return false;
        tag = reader.Get<u8>();
    }
    if (invalidCount)
        LogPrintf(LOG_ERROR, "Environment: %u entries refer to missing environments or have an invalid outline",
                  invalidCount);
    return tag == TAG_END && !reader.HasFailed();
}
