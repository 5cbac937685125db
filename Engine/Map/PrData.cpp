#include "Base/rtl/Log.h"
#include "Engine/Map/PrInt.h"
#include "Engine/Services/MsChunk.h"

// The Props chunk: u32 0x39583392, u8 17 or 18 (the version), then these parts, each after its tag. Names are indices
// in the chunk's list of files.
//     0    props: u16 count, then {u16 file    f32 x, y, z    f32 up[3], forward[3]    f32 scale, radius
//          u8 PropFlags    u8 extra points, then f32 x, y of each}
//          in stripped maps {u16 file    f32 x, y, z    u8 angles[3]    u8 scale    u8 PropFlags    u8 extra points,
//          then s16 x, y of each, relative to the prop}
//     1    outlines: u32 count, then PropPathPoint (stripped maps don't have the parts 1 to 3)
//     2    planes: u32 count, then u16 prop
//     3    links: u32 count, then f32 x, y
//     4    keys: u16 count, then {u16 key, u16 prop}
//     6    textures, optional: u8 0, u16 count, then {u16 prop, u16 file}
//     255  end

namespace {

constexpr u32 SIGNATURE = 0x39583392;
constexpr u8  VERSION = 17, NEXT_VERSION = 18;
enum Tag : u8 {
    TAG_PROPS = 0, TAG_PATH_POINTS = 1, TAG_PLANES = 2, TAG_LINK_POINTS = 3, TAG_KEYS = 4, TAG_TEXTURES = 6,
        TAG_END = 255,
};
struct Pair { u16 first, second; };
constexpr f32 MAX_COORDINATE = 2'000'000, MAX_SCALE = 1000;

bool ReadHeader(MsReader& reader) {
    if (reader.Get<u32>() != SIGNATURE)
        return false;
    const u8 version = reader.Get<u8>();
    return version == VERSION || version == NEXT_VERSION;
}

bool IsValidPosition(const Vec3& point) {
    return std::fabs(point.x) <= MAX_COORDINATE && std::fabs(point.y) <= MAX_COORDINATE &&
           std::fabs(point.z) <= MAX_COORDINATE;
}

// Returns false if a prop is invalid.
bool ImportProps(Props& props, MsReader& reader, const MapNames& names) {
    MsChunkExpectTag(MAP_BLOATED, reader, TAG_PROPS);
    const u32 count = reader.Get<u16>();
    constexpr u32 minRecordSize = 48;
    if (u64(count) * minRecordSize > reader.BytesLeft())
        return false;
    props.list = std::vector<Prop>(count);
    for (Prop& prop : props.list) {
        const u32 nameIndex = reader.Get<u16>();
        prop.position = reader.Get<Vec3>();
        prop.up = reader.Get<Vec3>();
        prop.forward = reader.Get<Vec3>();
        prop.scale = reader.Get<f32>();
        const f32 radius = reader.Get<f32>();
        prop.flags = reader.Get<u8>();
        prop.extraPoints = reader.GetMany<Vec2>(reader.Get<u8>());
        if (reader.HasFailed() || nameIndex >= names.size() || !IsValidPosition(prop.position) ||
            !(prop.scale > 0 && prop.scale <= MAX_SCALE))
            return false;
        props.Place(prop, names[nameIndex], radius);
    }
    return true;
}

template <typename T>
void ImportPathList(MsReader& reader, u8 tag, bool isKept, std::vector<T>& out) {
    MsChunkExpectTag(MAP_BLOATED, reader, tag);
    std::vector<T> values = reader.GetMany<T>(reader.Get<u32>());
    if (isKept)
        out = std::move(values);
}

// Ignores entries for props that don't exist, and counts them in `invalidCount`.
void ImportKeys(Props& props, MsReader& reader, u32& invalidCount) {
    MsChunkExpectTag(MAP_BLOATED, reader, TAG_KEYS);
    for (const auto& [key, index] : reader.GetMany<Pair>(reader.Get<u16>())) {
        if (index >= props.list.size()) {
            ++invalidCount;
            continue;
        }
        Prop& prop = props.list[index];
        props.keys.emplace(key, index);
        prop.key = key;
        // The servers can animate and repaint props that have a key. An impostor, which is an image of the prop,
        // wouldn't show that.
        if (!(prop.flags & PROP_KEYED_IMPOSTOR))
            prop.flags |= PROP_NO_IMPOSTOR;
    }
}

// Reads the textures that replace the models' own textures. Returns false if the list has an unknown format.
bool ImportTextures(Props& props, MsReader& reader, const MapNames& names, u32& invalidCount) {
    if (reader.Get<u8>() != 0)
        return false;
    for (const auto& [index, nameIndex] : reader.GetMany<Pair>(reader.Get<u16>())) {
        if (index >= props.list.size())
            ++invalidCount;
        else if (const char16_t* texture = MapNameAt(names, nameIndex))
            props.list[index].texture = texture;
    }
    return true;
}

// Skips the tag if it comes next. Otherwise, returns false and leaves the reader unchanged.
bool SkipOptionalTag(u32 variant, MsReader& reader, u8 tag) {
    MsReader nextReader = reader;
    if (!MsChunkExpectTag(variant, nextReader, tag))
        return false;
    reader = nextReader;
    return true;
}

} // namespace

// The paths are only kept if `keepPathData` is true, but have to be read in any case.
PropsPtr PropsImport(const Rect& mapRect, std::span<const u8> data, const MapNames& names, bool keepPathData) {
    PropsPtr props = PropsCreate(mapRect);
    MsReader reader(data);
    if (!ReadHeader(reader) || !ImportProps(*props, reader, names))
        return nullptr;
    ImportPathList(reader, TAG_PATH_POINTS, keepPathData, props->pathData.points);
    ImportPathList(reader, TAG_PLANES, keepPathData, props->pathData.planeProps);
    ImportPathList(reader, TAG_LINK_POINTS, keepPathData, props->pathData.linkPoints);

    u32 invalidCount = 0;
    ImportKeys(*props, reader, invalidCount);
    if (SkipOptionalTag(MAP_BLOATED, reader, TAG_TEXTURES) && !ImportTextures(*props, reader, names, invalidCount))
        return nullptr;
    MsChunkExpectTag(MAP_BLOATED, reader, TAG_END);
    if (invalidCount)
        LogPrintf(LOG_ERROR, "Props: %u entries refer to missing props", invalidCount);
    return reader.HasFailed() ? nullptr : std::move(props);
}

namespace {

constexpr f32 ANGLE_STEP = TURN / 256;
constexpr f32 MIN_PACKED_SCALE = 0.0078125f, MAX_PACKED_SCALE = 2;

struct OrientedProp {
    PropPlacement placement;
    Vec3 up, forward;
};

// The unrotated prop faces +y, with up along -z. It is rotated around the z axis first, then around the x axis, and
// finally around the y axis of the map.
void SetOrientation(OrientedProp& prop, f32 angleX, f32 angleY, f32 angleZ) {
    const f32 sinX = std::sin(angleX), cosX = std::cos(angleX);
    const f32 sinY = std::sin(angleY), cosY = std::cos(angleY);
    const f32 sinZ = std::sin(angleZ), cosZ = std::cos(angleZ);
    prop.forward = {sinZ * cosY - sinX * sinY * cosZ, cosX * cosZ, -sinY * sinZ - sinX * cosY * cosZ};
    prop.up = {-cosX * sinY, -sinX, -cosX * cosY};
    prop.placement.forward = {prop.forward.x, prop.forward.y};
}

// Reads a prop of a stripped map. Its orientation is stored as three angles.
OrientedProp ReadStripped(MsReader& reader) {
    OrientedProp prop;
    PropPlacement& placement = prop.placement;
    placement.nameIndex = reader.Get<u16>();
    placement.position = reader.Get<Vec3>();
    const f32 angleX = reader.Get<u8>() * ANGLE_STEP;
    const f32 angleY = reader.Get<u8>() * ANGLE_STEP;
    const f32 angleZ = reader.Get<u8>() * ANGLE_STEP;
    SetOrientation(prop, angleX, angleY, angleZ);
    placement.scale = MIN_PACKED_SCALE + reader.Get<u8>() * (MAX_PACKED_SCALE - MIN_PACKED_SCALE) / 256;
    placement.flags = reader.Get<u8>();
    const u32 pointCount = reader.Get<u8>();
    for (u32 i = 0; i < pointCount; ++i) {
        const f32 x = reader.Get<s16>(), y = reader.Get<s16>();
        placement.extraPoints.push_back({x + placement.position.x, y + placement.position.y});
    }
    return prop;
}

void WriteProps(const std::vector<OrientedProp>& orientedProps, const std::vector<PropPlacement>& placements,
                TArray<u8>& out) {
    const u32 lengthPosition = MsChunkWriteTag(MAP_BLOATED, TAG_PROPS, out);
    MsWrite(out, u16(placements.size()));
    for (size_t i = 0; i < placements.size(); ++i) {
        const PropPlacement& prop = placements[i];
        MsWrite(out, u16(prop.nameIndex));
        MsWrite(out, prop.position);
        MsWrite(out, orientedProps[i].up);
        MsWrite(out, orientedProps[i].forward);
        MsWrite(out, prop.scale);
        MsWrite(out, prop.radius);
        MsWrite(out, u8(prop.flags));
        MsWrite(out, u8(prop.extraPoints.size()));
        for (const Vec2& point : prop.extraPoints)
            MsWrite(out, point);
    }
    MsChunkPatchLength(MAP_BLOATED, lengthPosition, out);
}

template <typename T>
void WritePathList(TArray<u8>& out, u8 tag, const std::vector<T>& values) {
    const u32 lengthPosition = MsChunkWriteTag(MAP_BLOATED, tag, out);
    MsWrite(out, u32(values.size()));
    out.AddMany(reinterpret_cast<const u8*>(values.data()), values.size() * sizeof(T));
    MsChunkPatchLength(MAP_BLOATED, lengthPosition, out);
}

// Copies the list of keys or the list of textures. Only the list of textures begins with a zero byte.
void CopyPairs(MsReader& reader, u8 tag, bool hasZeroByte, TArray<u8>& out) {
    const u32 lengthPosition = MsChunkWriteTag(MAP_BLOATED, tag, out);
    if (hasZeroByte) {
        if (reader.Get<u8>() != 0)
            reader.Fail();
        MsWrite(out, u8(0));
    }
    const u16 count = reader.Get<u16>();
    MsWrite(out, count);
    out.AddMany(reader.Take(u64(count) * sizeof(Pair)));
    MsChunkPatchLength(MAP_BLOATED, lengthPosition, out);
}

} // namespace

bool PropsBloat(std::span<const u8> stripped, const MapNames& names, MsProgress& progress, TArray<u8>& out,
                bool& isComplete, PropOutlineReader readOutlines) {
    MsReader reader(stripped);
    if (!ReadHeader(reader) || !MsChunkExpectTag(MAP_STRIPPED, reader, TAG_PROPS))
        return false;

    // Read the props, and compute their outlines.
    const u32 count = reader.Get<u16>();
    std::vector<OrientedProp> orientedProps;
    std::vector<PropPlacement> placements;
    for (u32 i = 0; i < count; ++i) {
        orientedProps.push_back(ReadStripped(reader));
        const PropPlacement& placement = orientedProps.back().placement;
        if (reader.HasFailed() || placement.nameIndex >= names.size() || !IsValidPosition(placement.position))
            return false;
        placements.push_back(placement);
    }
    PropPathData paths;
    if (count && !PrCollisionBuild(placements, names, progress, paths, isComplete, readOutlines))
        return false;

    MsWrite(out, SIGNATURE);
    MsWrite(out, VERSION);
    WriteProps(orientedProps, placements, out);
    WritePathList(out, TAG_PATH_POINTS, paths.points);
    WritePathList(out, TAG_PLANES, paths.planeProps);
    WritePathList(out, TAG_LINK_POINTS, paths.linkPoints);

    MsChunkExpectTag(MAP_STRIPPED, reader, TAG_KEYS);
    CopyPairs(reader, TAG_KEYS, false, out);
    if (SkipOptionalTag(MAP_STRIPPED, reader, TAG_TEXTURES))
        CopyPairs(reader, TAG_TEXTURES, true, out);
    MsChunkExpectTag(MAP_STRIPPED, reader, TAG_END);
    MsChunkWriteTag(MAP_BLOATED, TAG_END, out);
    return !reader.HasFailed();
}
