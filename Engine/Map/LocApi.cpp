#include "Engine/Map/LocApi.h"
#include "Base/rtl/Math.h"
#include "Engine/Services/MsChunk.h"

// The Locations chunk:
//     u32 0x090923F8    u32 0
//     tags 0 and 1, one for each list: u16 count, then {f32 x, y, value, angle}
//         in stripped maps {f32 x, y    u8 angle    u16 value}
//     tag 255: end

namespace {

constexpr u32 SIGNATURE = 0x090923F8;
constexpr u8  TAG_END = 255;

bool ReadHeader(MsReader& reader) {
    return reader.Get<u32>() == SIGNATURE && reader.Get<u32>() == 0 && !reader.HasFailed();
}

} // namespace

// Reads the lists one by one, up to the end of the chunk. Returns false if the data is corrupt.
bool Locations::Import(std::span<const u8> data) {
    MsReader reader(data);
    if (!ReadHeader(reader))
        return false;
    for (;;) {
        u8 tag;
        if (!MsChunkReadTag(MAP_BLOATED, reader, tag))
            return false;
        if (tag == TAG_END)
            return true;
        if (tag >= std::size(lists))
            return false;
        const u32 count = reader.Get<u16>();
        const std::vector<Location> locations = reader.GetMany<Location>(count);
        lists[tag].insert(lists[tag].end(), locations.begin(), locations.end());
    }
}

static Locations::Location ReadStrippedLocation(MsReader& reader) {
    constexpr f32 angleStep = PI / 128, valueStep = 65535.0f / 65536;
    Locations::Location location;
    location.x = reader.Get<f32>();
    location.y = reader.Get<f32>();
    location.angle = f32(reader.Get<u8>()) * angleStep;
    location.value = f32(reader.Get<u16>()) * valueStep;
    return location;
}

// Converts the lists one by one, up to the end of the chunk. Returns false if the data is corrupt.
bool LocBloat(std::span<const u8> stripped, TArray<u8>& out) {
    constexpr size_t listCount = std::extent_v<decltype(Locations::lists)>;
    MsReader reader(stripped);
    if (!ReadHeader(reader))
        return false;
    MsWrite(out, SIGNATURE);
    MsWrite(out, u32(0));
    for (;;) {
        u8 tag;
        if (!MsChunkReadTag(MAP_STRIPPED, reader, tag))
            return false;
        if (tag >= listCount && tag != TAG_END)
            return false;
        const u32 lengthPosition = MsChunkWriteTag(MAP_BLOATED, tag, out);
        if (tag == TAG_END)
            return true;
        const u16 count = reader.Get<u16>();
        MsWrite(out, count);
        for (u32 i = 0; i < count && !reader.HasFailed(); ++i)
            MsWrite(out, ReadStrippedLocation(reader));
        MsChunkPatchLength(MAP_BLOATED, lengthPosition, out);
    }
}
