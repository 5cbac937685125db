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
    static const MapGroup groups[MAP_GROUPS] = {
        {248, {315, 280}, {}}, {55, {316, 148}, {}},          {194, {317, 416}, {}},
        {449, {498, 514}, {}}, {MAP_NONE, {MAP_NONE, MAP_NONE}, {}}, {MAP_NONE, {MAP_NONE, MAP_NONE}, {}},
    };
    ASSERT(group < MAP_GROUPS);
    return groups[group];
}

std::span<const u32> ConstMissionGetList(u32 list) {
    constexpr u32 listCount = 6;
    static const auto maps = [] {
        static constexpr struct { u32 list, map; } rows[] = {
#include "Game/Const/Data/WorldMaps.txt"
        };
        std::array<std::vector<u32>, listCount> maps;
        for (const auto& row : rows)
            maps[row.list].push_back(row.map);
        return maps;
    }();
    ASSERT(list < listCount);
    return maps[list];
}
