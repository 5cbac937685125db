#pragma once
#include "Engine/Map/MapQuery.h"

#include <span>
#include <vector>

// Where the characters of a mission stand, and the view that it begins with.
struct MapMission {
    static constexpr u32 LISTS = 3;

    MapMission();
    bool Import(std::span<const u8> data);

    std::vector<MapMissionEntry> lists[LISTS];
    Vec3 position{0, 0, -7000}, direction{0, 1, 0};
};
