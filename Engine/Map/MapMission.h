#pragma once
#include "Engine/Map/MapQuery.h"

#include <span>
#include <vector>

// The start positions of a mission's characters, and the position and direction of the initial camera.
struct MapMission {
    static constexpr u32 LIST_COUNT = 3;

    MapMission();
    bool Import(std::span<const u8> data);

    std::vector<MapMissionEntry> lists[LIST_COUNT];
    Vec3 position{0, 0, -7000}, direction{0, 1, 0};
};
