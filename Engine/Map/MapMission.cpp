#include "Engine/Map/MapMission.h"
#include "Engine/Services/MsChunk.h"

// The Mission chunk:
//     u32 0x40010020    u8 10    f32 position[3], direction[3]
//     two lists: u16 count, then {s32 x, y, s8 angle, u32 value}
//     one list:  u16 count, then {f32 x, y}

namespace {

constexpr u32 SIGNATURE = 0x40010020;
constexpr u8  VERSION = 10;
constexpr f32 ANGLE_STEP = TURN / 254;
constexpr u32 POSITIONS_ONLY = 2;                 // index of the list whose entries have no angle and value

} // namespace

MapMission::MapMission() {
    for (auto& list : lists)
        list.emplace_back();
}

bool MapMission::Import(std::span<const u8> data) {
    MsReader reader(data);
    if (reader.Get<u32>() != SIGNATURE || reader.Get<u8>() != VERSION)
        return false;
    position = reader.Get<Vec3>();
    direction = reader.Get<Vec3>();
    for (u32 list = 0; list < LIST_COUNT; ++list) {
        lists[list].clear();
        const u32 count = reader.Get<u16>();
        for (u32 i = 0; i < count && !reader.HasFailed(); ++i) {
            MapMissionEntry& entry = lists[list].emplace_back();
            if (list == POSITIONS_ONLY) {
                entry.x = reader.Get<f32>();
                entry.y = reader.Get<f32>();
            } else {
                entry.x = f32(reader.Get<s32>());
                entry.y = f32(reader.Get<s32>());
                entry.angle = f32(reader.Get<s8>()) * ANGLE_STEP;
                entry.value = reader.Get<u32>();
            }
        }
    }
    return !reader.HasFailed();
}
