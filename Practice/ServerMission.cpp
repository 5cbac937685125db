/*
 * Takes a player through one mission, from the countdown to the rewards. A request to enter
 * schedules ServerEnterMap with its mission flag set. Once the map is entered, the objectives are
 * sent and a repeating check of the player's position begins. A killed foe records the bonus in
 * the visit, where CompleteMission reads it at the road's end.
 */
#include "Practice/ServerMission.h"
#include "Game/Client/ChCliMap.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/ServerItems.h"
#include "Practice/ServerLink.h"
#include "Practice/ServerSkill.h"
#include "Practice/ServerWorld.h"

namespace {

enum Text : u32 { MISSION_STARTS = 100'920, MAIN_OBJECTIVE, BONUS_OBJECTIVE, MISSION_DONE = 100'933 };
enum Objective : u32 { MAIN = 1, BONUS = 2 };
constexpr Vec2 ROAD_END = {-200, -2100};

// Gives the player the rewards for the mission, and ends it after a moment.
void CompleteMission(ServerLink& link) {
    constexpr u32 experience = 800, gold = 250, skillPoints = 1, returnMs = 9000, hardModeFlag = 0x4;
    const bool isHardMode = link.company.isHardMode;
    const u32 newObjectives = link.visit.hasBonus ? MAIN | BONUS : MAIN;
    link.Send(MSG_OBJECTIVE_DONE, u32(MAIN));
    ServerSendNotice(link, MISSION_DONE);
    // The client compares the new objectives with those that were completed on earlier visits.
    u32& completedObjectives = link.world.Build().missionObjectives[isHardMode];
    link.Send(MSG_MISSION_REWARDS, newObjectives, completedObjectives, experience, skillPoints, gold);
    // Merged after the rewards are sent, since that message needs the earlier value. A bonus from
    // an earlier visit is kept: 3 | 1 is still 3.
    completedObjectives |= newObjectives;
    // The flag is added only to the number sent, not to the stored one: both objectives in hard
    // mode give 3 | 4 = 7.
    const u32 completion = isHardMode ? completedObjectives | hardModeFlag : completedObjectives;
    link.Send(MSG_MAP_COMPLETION, SERVER_CAMP, completion);
    ServerGainExperience(link, experience);
    ServerGainSkillPoint(link);
    ServerGainGold(link, gold);
    link.Schedule(returnMs, [&link] { ServerEnterMap(link, SERVER_CAMP); });
}

// Completes the mission when the player has reached the road's end.
void CheckRoadEnd(ServerLink& link) {
    constexpr u32 intervalMs = 500;
    constexpr f32 maxDistance = 250;
    // Completing the mission schedules no further check, so this chain gives the rewards once.
    if (Vec2Length(ServerGetPlayerPosition(link.visit) - ROAD_END) < maxDistance)
        return CompleteMission(link);
    link.Schedule(intervalMs, [&link] { CheckRoadEnd(link); });
}

}  // namespace

void ServerMissionOnMapEntered(ServerLink& link) {
    if (!link.visit.isMission)
        return;
    link.Send(MSG_OBJECTIVE, u32(MAIN), u32(OBJECTIVE_BULLET), ServerEncoded(MAIN_OBJECTIVE).c_str());
    link.Send(MSG_OBJECTIVE, u32(BONUS), u32(OBJECTIVE_BULLET), ServerEncoded(BONUS_OBJECTIVE).c_str());
    ServerSendNotice(link, MAIN_OBJECTIVE);
    CheckRoadEnd(link);
}

void ServerMissionOnFoeKilled(ServerLink& link) {
    // Outside missions `hasBonus` stays untouched. In one, the exchange returns the old value, so
    // only the first kill sends the message.
    if (link.visit.isMission && !std::exchange(link.visit.hasBonus, true))
        link.Send(MSG_OBJECTIVE_DONE, u32(BONUS));
}

// The mission begins after a countdown, which the player can cancel.
bool ServerMissionHandleMessage(ServerLink& link, const u32* record) {
    constexpr u32 countdownSeconds = 5, canCancel = 1;
    switch (record[0]) {
    case REQUEST_ENTER_MISSION:
        link.Send(MSG_ENTRY_PENDING, 0);
        link.Send(MSG_PARTY_STATUS, canCancel, countdownSeconds, ServerEncoded(MISSION_STARTS).c_str());
        // Each request or cancellation changes the counter, which makes older countdowns void. If
        // a request raises it to 1 and a cancellation to 2, the task finds 2 instead of 1 and does
        // nothing.
        link.Schedule(countdownSeconds * 1000, [&link, changes = ++link.visit.countdownChanges] {
            if (link.visit.countdownChanges == changes)
                ServerEnterMap(link, SERVER_CAMP, true);
        });
        return true;
    case REQUEST_CANCEL_ENTRY:
        ++link.visit.countdownChanges;
        link.Send(MSG_ENTRY_CANCELLED);
        return true;
    default: return false;
    }
}
