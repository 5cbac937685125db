/*
 * Gives access to the map records, the special maps of each group and the maps of each world.
 * Groups and worlds hold map numbers, which callers pass to ConstMissionGet for the record.
 */
#include "Game/Const/ConstMission.h"

#include "Game/Const/ConstTable.h"

#include <array>
#include <vector>

const MapRecord& ConstMissionGet(u32 map) {
    static const ConstTable<MapRecord, MAP_COUNT> maps{
#include "Game/Const/Data/Maps.txt"
    };
    return maps[map];
}

const MapGroup& ConstMissionGetGroup(u32 group) {
    // Groups 4 and 5 have no maps. Their MAP_NONE equals MAP_COUNT, one past the last map, so
    // check for it before looking up a record.
    static const MapGroup groups[MAP_GROUPS] = {
        {248, {315, 280}, {}}, {55, {316, 148}, {}},          {194, {317, 416}, {}},
        {449, {498, 514}, {}}, {MAP_NONE, {MAP_NONE, MAP_NONE}, {}}, {MAP_NONE, {MAP_NONE, MAP_NONE}, {}},
    };
    ASSERT(group < MAP_GROUPS);
    return groups[group];
}

// Returns the maps of a world.
std::span<const u32> ConstMissionGetList(u32 world) {
    constexpr u32 worldCount = 6;
    static const auto mapsByWorld = [] {
        static constexpr struct { u32 world, map; } rows[] = {
#include "Game/Const/Data/WorldMaps.txt"
        };
        std::array<std::vector<u32>, worldCount> mapsByWorld;
        // Maps keep the order of their rows within a world.
        for (const auto& row : rows)
            mapsByWorld[row.world].push_back(row.map);
        return mapsByWorld;
    }();
    ASSERT(world < worldCount);
    // The lists never change once built, so the returned span stays valid.
    return mapsByWorld[world];
}
