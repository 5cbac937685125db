#include "Practice/ServerMission.h"
#include "Game/Client/ChCliMap.h"
#include "Practice/ServerCodes.h"
#include "Practice/ServerItems.h"
#include "Practice/ServerLink.h"
#include "Practice/ServerSkill.h"
#include "Practice/ServerWorld.h"

namespace {

enum Text : u32 { BEGINS_SOON = 100'920, MAIN_GOAL, BONUS_GOAL, RETURNS = 100'933 };
enum Goal : u32 { MAIN = 1, BONUS = 2 };
constexpr Vec2 ROAD_END = {-200, -2100};

void Win(ServerLink& link) {
    constexpr u32 experience = 800, gold = 250, skillPoints = 1, shownMs = 9000, hardMode = 4;
    const u32 goals = MAIN | (link.visit.hasBonus ? u32(BONUS) : 0);
    link.Send(MSG_OBJECTIVE_DONE, u32(MAIN));
    link.Send(MSG_TEXT_NOTICE, ServerCoded(RETURNS).c_str());
    link.Send(MSG_NOTICE);
    u32& reached = link.world.Build().missionObjectives[link.company.isHardMode];
    link.Send(MSG_MISSION_REWARDS, goals, reached, experience, skillPoints, gold);
    link.Send(MSG_MAP_COMPLETION, SERVER_CAMP, (reached |= goals) | (link.company.isHardMode ? hardMode : 0));
    ServerGainExperience(link, experience);
    ServerGainSkillPoint(link);
    ServerGainGold(link, gold);
    link.Schedule(shownMs, [&link] { ServerEnterMap(link, SERVER_CAMP); });
}

void Watch(ServerLink& link) {
    constexpr u32 everyMs = 500;
    constexpr f32 near = 250;
    if (Vec2Length(ServerGetPlayerPosition(link.visit) - ROAD_END) < near)
        return Win(link);
    link.Schedule(everyMs, [&link] { Watch(link); });
}

}  // namespace

void ServerMissionOnMapEntered(ServerLink& link) {
    if (!link.visit.isMission)
        return;
    link.Send(MSG_OBJECTIVE, u32(MAIN), u32(OBJECTIVE_BULLET), ServerCoded(MAIN_GOAL).c_str());
    link.Send(MSG_OBJECTIVE, u32(BONUS), u32(OBJECTIVE_BULLET), ServerCoded(BONUS_GOAL).c_str());
    Watch(link);
}

void ServerMissionOnFoeKilled(ServerLink& link) {
    if (link.visit.isMission && !std::exchange(link.visit.hasBonus, true))
        link.Send(MSG_OBJECTIVE_DONE, u32(BONUS));
}

bool ServerMissionHandleMessage(ServerLink& link, const u32* record) {
    constexpr u32 seconds = 5, canCancel = 1;
    switch (record[0]) {
    case REQUEST_ENTER_MISSION:
        link.Send(MSG_ENTRY_PENDING, 0);
        link.Send(MSG_PARTY_STATUS, canCancel, seconds, ServerCoded(BEGINS_SOON).c_str());
        link.visit.isEnteringMission = true;
        link.Schedule(seconds * 1000, [&link] {
            if (link.visit.isEnteringMission)
                ServerEnterMap(link, SERVER_CAMP, true);
        });
        return true;
    case REQUEST_CANCEL_ENTRY:
        link.visit.isEnteringMission = false;
        return link.Send(MSG_ENTRY_CANCELLED), true;
    default: return false;
    }
}
