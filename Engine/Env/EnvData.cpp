#include "Engine/Env/EnvInt.h"
#include "Base/rtl/Log.h"
#include "Engine/Services/GridWalker.h"
#include "Engine/Services/MsChunk.h"

// The Environment chunk: u32 0x92991030, u16 16, u16 kind of sky rows; then parts by their tag alone, all in this
// order.
// Tags 0 to 7 are tables, one for each part of an environment: u16 count, then the rows. An environment is a list of
// eight u16 row numbers; row 0 means that it doesn't set the part. Names are indices in the chunk's list of files.
//     8    the environment everywhere, then u8 sun angle
//     9    u16 count, then {environment    s32 x, y    u32 inner, outer radius}
//     11   u16 count, then {u16 tag    u16 environment, 0xFFFF for the one everywhere    u8 1: hidden}
//     12   may be missing: u16 count, then {u8 corners    u16 environment    f32 x, y of each corner}
//     255  ends it

namespace {

constexpr u32 SIGNATURE = 0x92991030;
constexpr u16 VERSION = 16;
enum Tag : u8 {
    TAG_CLOUDS, TAG_POST, TAG_FOG, TAG_LIGHT, TAG_NAME, TAG_SKY, TAG_WATER, TAG_WIND, TAG_DEFAULT, TAG_LOCAL,
    TAG_TAGS = 11, TAG_OUTLINES = 12, TAG_END = 255,
};
constexpr u32 TABLES = 8;
constexpr u16 EVERYWHERE = 0xFFFF;
constexpr u32 MAX_WATER_KIND = 3;
constexpr f32 ANGLE_STEP = TURN / 256;
constexpr f32 QUARTER_TURN = TURN / 4;

struct Table {
    std::span<const u8> rows;
    u32 rowSize = 0, count = 0;
};
using Tables = Table[TABLES];

f32 Fraction(MsReader& row) { return f32(row.Get<u8>()) / 256; }

void Decode(EnvCloudPart& part, MsReader& row, const MapNames& names) {
    part.opacity = Fraction(row);
    part.fadeBand = Fraction(row);
    part.height = f32(row.Get<u32>());
    part.textureScale = Fraction(row) * 15 + 1;
    part.scrollSpeed = Fraction(row);
    part.texture.clear();
    if (const char16_t* name = MapNameAt(names, row.Get<u16>()))
        part.texture = name;
}

void Decode(EnvPostPart& part, MsReader& row) {
    part.bloom = Fraction(row);
    part.saturation = Fraction(row);
    part.tintAmount = Fraction(row);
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
    part.ambientIntensity = Fraction(row);
    part.sunColor = MsReadColor(row);
    part.sunIntensity = Fraction(row);
}

void Decode(EnvSkyPart& part, MsReader& row, const MapNames& names) {
    const auto name = [&] {
        const char16_t* found = MapNameAt(names, row.Get<u16>());
        return std::u16string(found ? found : u"");
    };
    part.upperDomeScale = Fraction(row);
    for (std::u16string& layer : part.layers)
        layer = name();
    part.sunTexture = name();
    part.hazeHeight = Fraction(row);
    part.scrollSpeed = f32(row.Get<u16>()) / 32768 - 1;
    part.upperScrollSpeed = f32(row.Get<u16>()) / 32768 - 1;
    part.sunSize = Fraction(row) * f32(!part.sunTexture.empty());
    part.hazeBias = row.BytesLeft() ? Fraction(row) : 0;        // only in the longer rows
}

bool Decode(EnvWaterPart& part, MsReader& row, const MapNames& names) {
    part.kind = row.Get<u8>();
    part.reflectionFlags = row.Get<u32>() & (ENV_REFLECT_AGENTS | ENV_REFLECT_PROPS | ENV_REFLECT_TERRAIN);
    bool isFinite = true;
    for (f32* value : {&part.level, &part.waveHeight, &part.detailScale, &part.bumpStrength, &part.detailScrollSpeed,
                       &part.patternScale, &part.patternScrollSpeed, &part.fresnel, &part.specularStrength,
                       &part.spotSize})
        isFinite &= std::isfinite(*value = row.Get<f32>());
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
    part.gust = Fraction(row);
    part.speed = f32(row.Get<u8>()) * 3.90625f;
}

bool ReadTables(MsReader& reader, bool hasLongSkies, Tables& tables) {
    const u32 sizes[TABLES] = {10, 6, 19, 8, 2, hasLongSkies ? 16u : 15u, 57, 4};
    for (u8 tag = 0; tag < TABLES; ++tag) {
        if (!MsChunkExpectTag(MAP_STRIPPED, reader, tag))
            return false;
        tables[tag].rowSize = sizes[tag];
        tables[tag].count = reader.Get<u16>();
        tables[tag].rows = reader.Take(u64(tables[tag].count) * sizes[tag]);
    }
    return !reader.HasFailed();
}

bool ReadEnvironment(MsReader& reader, const Tables& tables, const MapNames& names, EnvRecord& out) {
    constexpr u32 flags[TABLES] = {ENV_SETS_CLOUDS, ENV_SETS_POST, ENV_SETS_FOG,   ENV_SETS_LIGHT,
                                   0,               ENV_SETS_SKY,  ENV_SETS_WATER, ENV_SETS_WIND};
    MsReader rows[TABLES];
    out.flags = 0;
    for (u32 table = 0; table < TABLES; ++table) {
        const u32 row = reader.Get<u16>();
        if (reader.HasFailed() || row >= tables[table].count)
            return false;
        rows[table] = MsReader(tables[table].rows.subspan(size_t(row) * tables[table].rowSize, tables[table].rowSize));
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

bool ReadLocal(EnvRecords& env, MsReader& reader, const Tables& tables, const MapNames& names) {
    const u32 count = reader.Get<u16>();
    for (u32 i = 0; i < count; ++i) {
        EnvRecord& record = *env.local.emplace_back(std::make_unique<EnvRecord>());
        record.settings = env.everywhere.settings;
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

// Entries of environments that aren't there are left out.
bool ReadTags(EnvRecords& env, MsReader& reader, u32& strays) {
    const u32 count = reader.Get<u16>();
    for (u32 i = 0; i < count && !reader.HasFailed(); ++i) {
        const u32 tag = reader.Get<u16>(), index = reader.Get<u16>();
        const bool isHidden = reader.Get<u8>() & 1;
        if (index == EVERYWHERE) {
            env.tags.emplace(tag, ENV_DEFAULT);
        } else if (index < env.local.size()) {
            env.tags.emplace(tag, s32(index));
            env.local[index]->isHidden = isHidden;
        } else {
            ++strays;
        }
    }
    return !reader.HasFailed();
}

bool ReadOutlines(EnvRecords& env, MsReader& reader, u32& strays) {
    constexpr size_t fewestCorners = 3;
    const u32 count = reader.Get<u16>();
    for (u32 i = 0; i < count && !reader.HasFailed(); ++i) {
        const u32 corners = reader.Get<u8>(), index = reader.Get<u16>();
        const std::vector<Vec2> piece = reader.GetMany<Vec2>(corners);
        const bool isFinite = std::all_of(piece.begin(), piece.end(), [](const Vec2& corner) {
            return std::isfinite(corner.x) && std::isfinite(corner.y);
        });
        if (!isFinite || index >= env.local.size())
            ++strays;
        else                                      // a long one comes in several pieces
            env.local[index]->outline.insert(env.local[index]->outline.end(), piece.begin(), piece.end());
    }
    for (const auto& record : env.local) {
        std::vector<Vec2>& outline = record->outline;
        if (outline.size() >= fewestCorners) {
            PolygonBoundingCircle(outline, record->centre, record->outerSquared);
        } else if (!outline.empty()) {
            ++strays;
            outline.clear();
        }
    }
    return !reader.HasFailed();
}

} // namespace

bool EnvDataRead(EnvRecords& env, std::span<const u8> data, const MapNames& names) {
    MsReader reader(data);
    if (reader.Get<u32>() != SIGNATURE || reader.Get<u16>() != VERSION)
        return false;
    const bool hasLongSkies = reader.Get<u16>() != 0;
    const auto expect = [&](u8 tag) { return MsChunkExpectTag(MAP_STRIPPED, reader, tag); };
    Tables tables;
    u32 strays = 0;
    if (!ReadTables(reader, hasLongSkies, tables) || !expect(TAG_DEFAULT) ||
        !ReadEnvironment(reader, tables, names, env.everywhere))
        return false;
    env.everywhere.settings.light.sunAngle = f32(reader.Get<u8>()) * ANGLE_STEP;
    env.everywhere.flags = ENV_SETS_ALL;
    if (!expect(TAG_LOCAL) || !ReadLocal(env, reader, tables, names) || !expect(TAG_TAGS) ||
        !ReadTags(env, reader, strays))
        return false;
    u8 tag = reader.Get<u8>();
    if (tag == TAG_OUTLINES) {
        if (!ReadOutlines(env, reader, strays))
            return false;
        tag = reader.Get<u8>();
    }
    if (strays)
        LogPrintf(LOG_ERROR, "Environment: %u entries name environments that aren't there, or have no valid outline",
                  strays);
    return tag == TAG_END && !reader.HasFailed();
}
