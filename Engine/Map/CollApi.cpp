#include "Engine/Map/CollApi.h"
#include "Engine/Services/MsChunk.h"

// The Collision chunk:
//     u32 0xFA9A8550    u8 0    u16 number of outlines    u16 number of points in all of them
//     for each outline: u8 count, then {s32 x, y    u8 flags}

bool Collision::Import(std::span<const u8> data) {
    constexpr u32 signature = 0xFA9A8550;
    MsReader reader(data);
    if (reader.Get<u32>() != signature || reader.Get<u8>() != 0)
        return false;
    const u32 count = reader.Get<u16>();
    u32 remainingPoints = reader.Get<u16>();
    for (u32 i = 0; i < count && !reader.HasFailed(); ++i) {
        const u32 pointCount = reader.Get<u8>();
        if (pointCount > remainingPoints)
            return false;
        remainingPoints -= pointCount;
        std::vector<CollPoint>& outline = outlines.emplace_back();
        for (u32 k = 0; k < pointCount; ++k) {
            const f32 x = f32(reader.Get<s32>()), y = f32(reader.Get<s32>());
            outline.push_back({{x, y}, reader.Get<u8>()});
        }
    }
    return !reader.HasFailed();
}
