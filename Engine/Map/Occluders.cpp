#include "Engine/Map/Occluders.h"
#include "Base/rtl/Log.h"
#include "Engine/Graphics/GrTrans.h"
#include "Engine/Services/MsChunk.h"

// The Occluders chunk:
//     "BCUF"    u32 1
//     tag 0: u16 count, then {u8 corners    u32 unused    f32 x, y, z of each corner}
//     tag 255

bool Occluders::Import(std::span<const u8> data) {
    constexpr u32 signature = 0x46554342, version = 1;
    constexpr u8  tagQuads = 0, tagEnd = 255;
    MsReader reader(data);
    if (reader.Get<u32>() != signature || reader.Get<u32>() != version ||
        !MsChunkExpectTag(MAP_STRIPPED, reader, tagQuads))
        return false;
    const u32 count = reader.Get<u16>();
    u32 invalidCount = 0;
    for (u32 i = 0; i < count && !reader.HasFailed(); ++i) {
        const u32 corners = reader.Get<u8>();
        reader.Skip(sizeof(u32));                 // unused
        const std::vector<Vec3> points = reader.GetMany<Vec3>(corners);
        if (points.size() == std::tuple_size_v<Quad>)
            m_quads.push_back({points[0], points[1], points[2], points[3]});
        else
            ++invalidCount;
    }
    if (invalidCount)
        LogPrintf(LOG_ERROR, "Occluders: %u of %u don't have four corners", invalidCount, count);
    return MsChunkExpectTag(MAP_STRIPPED, reader, tagEnd);
}

// `circle` is a circle on the ground: x, y and the radius.
static bool IsInsideCircle(std::span<const Vec3> corners, const Vec3& circle) {
    const Vec2 centre = {circle.x, circle.y};
    const f32 radius = circle.z;
    return std::ranges::all_of(
        corners, [&](const Vec3& corner) { return Vec2Length(Vec2{corner.x, corner.y} - centre) <= radius; });
}

// Sets the renderer's occluders for the current frame. Walls inside a faded prop hide nothing, because the objects
// behind them are visible through the prop.
void Occluders::Apply(const Vec3& eye, std::span<const Vec3> fadedProps) const {
    constexpr f32 reach = 20000;
    const auto isInsideFadedProp = [&](const Quad& quad) {
        return std::ranges::any_of(fadedProps, [&](const Vec3& prop) { return IsInsideCircle(quad, prop); });
    };
    std::vector<Quad> nearbyWalls;
    for (const Quad& quad : m_quads) {
        const Vec3 centre = (quad[0] + quad[1] + quad[2] + quad[3]) * 0.25f;
        const bool isNearby = Vec3LengthSq(centre - eye) <= reach * reach;
        if (isNearby && !isInsideFadedProp(quad))
            nearbyWalls.push_back(quad);
    }
    GrSetOccluders(u32(nearbyWalls.size()), reinterpret_cast<const Vec3(*)[4]>(nearbyWalls.data()));
}
