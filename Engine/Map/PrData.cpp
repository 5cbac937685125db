#include "Base/rtl/Log.h"
#include "Engine/Map/PrInt.h"
#include "Engine/Services/MsChunk.h"

// The Props chunk: u32 0x39583392, u8 17 or 18, then parts by tag. Names are indices in the chunk's list of files.
//     0    u16 count, then for each prop {u16 file    f32 x, y, z    f32 up[3], forward[3]    f32 scale, radius
//          u8 PropFlags    u8 extra points, then f32 x, y of each}
//          as shipped {u16 file    f32 x, y, z    u8 angles[3]    u8 scale    u8 PropFlags    u8 extra points, then
//          s16 x, y of each, from the prop}
//     1    u32 count, then PropPathPoint (this and the next two: not in shipped maps)
//     2    u32 count, then u16 the prop of each surface
//     3    u32 count, then f32 x, y
//     4    u16 count, then {u16 key, u16 prop}
//     6    may be missing: u8 0, u16 count, then {u16 prop, u16 file of its texture}
//     255  ends it

namespace {

constexpr u32 SIGNATURE = 0x39583392;
constexpr u8  VERSION = 17, NEXT_VERSION = 18;
enum Tag : u8 {
    TAG_PROPS = 0, TAG_PATH_POINTS = 1, TAG_PLANES = 2, TAG_LINK_POINTS = 3, TAG_KEYS = 4, TAG_TEXTURES = 6,
        TAG_END = 255,
};
struct Pair { u16 first, second; };
constexpr f32 FARTHEST = 2'000'000, MAX_SCALE = 1000;

bool ReadHead(MsReader& reader) {
    if (reader.Get<u32>() != SIGNATURE)
        return false;
    const u8 version = reader.Get<u8>();
    return version == VERSION || version == NEXT_VERSION;
}

bool IsPosition(const Vec3& p) {
    return std::fabs(p.x) <= FARTHEST && std::fabs(p.y) <= FARTHEST && std::fabs(p.z) <= FARTHEST;
}

bool ImportProps(Props& props, MsReader& reader, const MapNames& names) {
    MsChunkExpectTag(MAP_BLOATED, reader, TAG_PROPS);
    const u32 count = reader.Get<u16>();
    constexpr u32 recordSize = 48;
    if (u64(count) * recordSize > reader.BytesLeft())
        return false;
    props.list = std::vector<Prop>(count);
    for (Prop& prop : props.list) {
        const u32 name = reader.Get<u16>();
        prop.position = reader.Get<Vec3>();
        prop.up = reader.Get<Vec3>();
        prop.forward = reader.Get<Vec3>();
        prop.scale = reader.Get<f32>();
        const f32 radius = reader.Get<f32>();
        prop.flags = reader.Get<u8>();
        prop.extraPoints = reader.GetMany<Vec2>(reader.Get<u8>());
        if (reader.HasFailed() || name >= names.size() || !IsPosition(prop.position) ||
            !(prop.scale > 0 && prop.scale <= MAX_SCALE))
            return false;
        props.Place(prop, names[name], radius);
    }
    return true;
}

template <typename T>
void ImportPathList(MsReader& reader, u8 tag, bool keep, std::vector<T>& out) {
    MsChunkExpectTag(MAP_BLOATED, reader, tag);
    std::vector<T> values = reader.GetMany<T>(reader.Get<u32>());
    if (keep)
        out = std::move(values);
}

// Whether this tag comes next; if not, the reader stays where it is.
bool TakeOptionalTag(u32 variant, MsReader& reader, u8 tag) {
    MsReader ahead = reader;
    if (!MsChunkExpectTag(variant, ahead, tag))
        return false;
    reader = ahead;
    return true;
}

} // namespace

PropsPtr PropsImport(const Rect& mapRect, std::span<const u8> data, const MapNames& names, bool keepPathData) {
    PropsPtr props = PropsCreate(mapRect);
    MsReader reader(data);
    if (!ReadHead(reader) || !ImportProps(*props, reader, names))
        return nullptr;
    ImportPathList(reader, TAG_PATH_POINTS, keepPathData, props->pathData.points);
    ImportPathList(reader, TAG_PLANES, keepPathData, props->pathData.planeProps);
    ImportPathList(reader, TAG_LINK_POINTS, keepPathData, props->pathData.linkPoints);

    u32 strays = 0;
    MsChunkExpectTag(MAP_BLOATED, reader, TAG_KEYS);
    for (const auto& [key, index] : reader.GetMany<Pair>(reader.Get<u16>())) {
        if (index >= props->list.size()) {
            ++strays;
            continue;
        }
        Prop& prop = props->list[index];
        props->keys.emplace(key, index);
        prop.key = key;
        if (!(prop.flags & PROP_KEYED_AS_OTHERS))
            prop.flags |= PROP_NO_IMPOSTOR;
    }
    if (TakeOptionalTag(MAP_BLOATED, reader, TAG_TEXTURES)) {
        if (reader.Get<u8>() != 0)
            return nullptr;
        for (const auto& [index, name] : reader.GetMany<Pair>(reader.Get<u16>())) {
            if (index >= props->list.size())
                ++strays;
            else if (const char16_t* texture = MapNameAt(names, name))
                props->list[index].texture = texture;
        }
    }
    MsChunkExpectTag(MAP_BLOATED, reader, TAG_END);
    if (strays)
        LogPrintf(LOG_ERROR, "Props: %u entries name props that aren't there", strays);
    return reader.HasFailed() ? nullptr : std::move(props);
}

namespace {

constexpr f32 ANGLE_STEP = TURN / 256;
constexpr f32 SCALE_MIN = 0.0078125f, SCALE_MAX = 2;

struct Oriented {
    PropPlacement prop;
    Vec3 up, forward;
};

Oriented ReadShipped(MsReader& reader) {
    Oriented o;
    o.prop.name = reader.Get<u16>();
    o.prop.position = reader.Get<Vec3>();
    const f32 ax = reader.Get<u8>() * ANGLE_STEP;
    const f32 ay = reader.Get<u8>() * ANGLE_STEP;
    const f32 az = reader.Get<u8>() * ANGLE_STEP;
    o.prop.scale = SCALE_MIN + reader.Get<u8>() * (SCALE_MAX - SCALE_MIN) / 256;
    o.prop.flags = reader.Get<u8>();
    o.forward = {std::sin(az) * std::cos(ay) - std::sin(ax) * std::sin(ay) * std::cos(az), std::cos(ax) * std::cos(az),
                 -std::sin(ay) * std::sin(az) - std::sin(ax) * std::cos(ay) * std::cos(az)};
    o.up = {-std::cos(ax) * std::sin(ay), -std::sin(ax), -std::cos(ax) * std::cos(ay)};
    o.prop.forward = {o.forward.x, o.forward.y};
    const u32 points = reader.Get<u8>();
    for (u32 i = 0; i < points; ++i) {
        const f32 x = reader.Get<s16>(), y = reader.Get<s16>();
        o.prop.extraPoints.push_back({x + o.prop.position.x, y + o.prop.position.y});
    }
    return o;
}

template <typename T>
void WritePathList(TArray<u8>& out, u8 tag, const std::vector<T>& values) {
    const u32 length = MsChunkWriteTag(MAP_BLOATED, tag, out);
    MsWrite(out, u32(values.size()));
    out.AddMany(reinterpret_cast<const u8*>(values.data()), values.size() * sizeof(T));
    MsChunkPatchLength(MAP_BLOATED, length, out);
}

void CopyPairs(MsReader& reader, u8 tag, bool hasZero, TArray<u8>& out) {
    const u32 length = MsChunkWriteTag(MAP_BLOATED, tag, out);
    if (hasZero) {
        if (reader.Get<u8>() != 0)
            reader.Fail();
        MsWrite(out, u8(0));
    }
    const u16 count = reader.Get<u16>();
    MsWrite(out, count);
    out.AddMany(reader.Take(u64(count) * sizeof(Pair)));
    MsChunkPatchLength(MAP_BLOATED, length, out);
}

} // namespace

bool PropsBloat(std::span<const u8> stripped, const MapNames& names, MsProgress& progress, TArray<u8>& out,
                bool& isComplete, PropsReadOutlines readOutlines) {
    MsReader reader(stripped);
    if (!ReadHead(reader) || !MsChunkExpectTag(MAP_STRIPPED, reader, TAG_PROPS))
        return false;
    const u32 count = reader.Get<u16>();
    std::vector<Oriented> oriented;
    std::vector<PropPlacement> placed;
    for (u32 i = 0; i < count; ++i) {
        oriented.push_back(ReadShipped(reader));
        const PropPlacement& prop = oriented.back().prop;
        if (reader.HasFailed() || prop.name >= names.size() || !IsPosition(prop.position))
            return false;
        placed.push_back(prop);
    }
    PropPathData paths;
    if (count && !PrCollisionBuild(placed, names, progress, paths, isComplete, readOutlines))
        return false;

    MsWrite(out, SIGNATURE);
    MsWrite(out, VERSION);
    const u32 length = MsChunkWriteTag(MAP_BLOATED, TAG_PROPS, out);
    MsWrite(out, u16(count));
    for (u32 i = 0; i < count; ++i) {
        const PropPlacement& prop = placed[i];
        MsWrite(out, u16(prop.name));
        MsWrite(out, prop.position);
        MsWrite(out, oriented[i].up);
        MsWrite(out, oriented[i].forward);
        MsWrite(out, prop.scale);
        MsWrite(out, prop.radius);
        MsWrite(out, u8(prop.flags));
        MsWrite(out, u8(prop.extraPoints.size()));
        for (const Vec2& point : prop.extraPoints)
            MsWrite(out, point);
    }
    MsChunkPatchLength(MAP_BLOATED, length, out);
    WritePathList(out, TAG_PATH_POINTS, paths.points);
    WritePathList(out, TAG_PLANES, paths.planeProps);
    WritePathList(out, TAG_LINK_POINTS, paths.linkPoints);

    MsChunkExpectTag(MAP_STRIPPED, reader, TAG_KEYS);
    CopyPairs(reader, TAG_KEYS, false, out);
    if (TakeOptionalTag(MAP_STRIPPED, reader, TAG_TEXTURES))
        CopyPairs(reader, TAG_TEXTURES, true, out);
    MsChunkExpectTag(MAP_STRIPPED, reader, TAG_END);
    MsChunkWriteTag(MAP_BLOATED, TAG_END, out);
    return !reader.HasFailed();
}
