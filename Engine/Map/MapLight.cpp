#include "Engine/Map/MapLight.h"
#include "Engine/Graphics/GrLight.h"
#include "Engine/Services/MsChunk.h"

// The Light chunk:
//     "LITE"    u8 2    u16 count
//     {s32 x, y, z    u32 fadeStart, fadeEnd    u8 blue, green, red    u8 intensity}
// The light begins to fade at the distance `fadeStart`, and ends at `fadeEnd`.

bool MapLightSet::Import(std::span<const u8> data) {
    constexpr u32 signature = 0x4554494C, recordSize = 24;
    constexpr f32 intensityStep = 0.234375f, minIntensity = -30;          // negative lights darken
    MsReader reader(data);
    if (reader.Get<u32>() != signature || reader.Get<u8>() != 2)
        return false;
    const u32 count = reader.Get<u16>();
    if (reader.HasFailed() || u64(count) * recordSize > reader.BytesLeft())
        return false;
    for (u32 i = 0; i < count; ++i) {
        const Vec3 position = {f32(reader.Get<s32>()), f32(reader.Get<s32>()), f32(reader.Get<s32>())};
        const f32 fadeStart = f32(reader.Get<u32>()), fadeEnd = f32(reader.Get<u32>());
        const GrColor color = MsReadColor(reader);
        const f32 intensity = f32(reader.Get<u8>()) * intensityStep + minIntensity;
        HandlePtr<HGrLight>& light = m_lights.emplace_back(GrLightCreate(GR_LIGHT_POINT, color, intensity));
        GrLightSetPosition(light.get(), position, false);
        GrLightSetRange(light.get(), fadeStart, fadeEnd);
    }
    return true;
}
