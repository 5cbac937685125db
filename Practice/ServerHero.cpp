#include "Practice/ServerHero.h"
#include "Game/Client/ChCliHero.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/CharProperty.h"
#include "Net/Conn/CharMsg.h"
#include "Practice/CharacterFiles.h"
#include "Practice/ServerClerk.h"
#include "Practice/ServerCodes.h"
#include "Practice/ServerFight.h"
#include "Practice/ServerSkill.h"
#include "Practice/ServerSocial.h"

namespace {

constexpr u32 HERO_NUMBER = 2, HERO_AGENT = SERVER_HERO, NAME = 100'914, LEVEL = 12, PROFESSION = 2;
constexpr u32 ENERGY = 25;
constexpr Vec2 OFFSET = {-80, 0};

void JoinParty(ServerLink& link) {
    const Vec2 position = ServerFindPositionNear(link, ServerGetPlayerPosition(link.visit), OFFSET);
    ServerAddCharacter(link,
                       {HERO_AGENT, NAME, CHARACTER_GUARD_FILE, position, CHAR_ALLIED, SERVER_PLAYER_GROUP, LEVEL});
    link.Send(MSG_AGENT_FLAGS, HERO_AGENT, SERVER_GIVES_WAY);
    link.Send(MSG_PROPERTY, PROPERTY_ENERGY_MAXIMUM, HERO_AGENT, ENERGY);
    link.Send(MSG_HERO_ACTIVATED, HERO_NUMBER, HERO_AGENT, SERVER_HERO_INVENTORY, u32(HERO_GUARD));
    ServerSkillOnHeroJoined(link, HERO_AGENT, PROFESSION);
    link.Send(MSG_HERO_JOINED, SERVER_PARTY, SERVER_PLAYER, HERO_AGENT, HERO_NUMBER, LEVEL);
    for (u32 slot : {EQUIP_MAIN_HAND, EQUIP_OFF_HAND})
        link.Send(MSG_EQUIPMENT_PIECE, HERO_AGENT, slot, ServerClerk(link).FindItemAt(SERVER_HERO_WORN, slot));
    link.visit.hero = {.mode = HERO_GUARD};
    ServerFollow(link, HERO_AGENT, OFFSET);
}

void LeaveParty(ServerLink& link) {
    link.visit.places.erase(HERO_AGENT);
    link.Send(MSG_HERO_LEFT, SERVER_PARTY, SERVER_PLAYER, HERO_AGENT);
    link.Send(MSG_HERO_DEACTIVATED, HERO_AGENT);
    link.Send(MSG_AGENT_REMOVED, HERO_AGENT);
}

// Returns nothing if the flag was removed: its coordinates are infinite then.
std::optional<Vec2> GetFlagPosition(const MapPoint& point) {
    return std::isfinite(point.x) && std::isfinite(point.y) ? std::optional(point.Flat()) : std::nullopt;
}

constexpr f32 MAX_DISTANCE = 130;                   // from the player, or from the foe in a fight

struct Walk {
    Vec2 destination;
    bool isNeeded;                                  // false if the agent is close enough
};
// Returns where a follower of the player has to be: at a flag, near its foe, or near the player.
Walk PlanWalk(ServerLink& link, u32 agent, Vec2 offset, const std::optional<Vec2>& foePosition) {
    constexpr f32 maxFlagDistance = 1;
    const ServerVisit& visit = link.visit;
    const Vec2 position = visit.places.at(agent);
    const bool isHero = agent == HERO_AGENT;
    // A flag for the hero takes precedence over the party's flag.
    if (const std::optional<Vec2>& flag = isHero && visit.hero.flag ? visit.hero.flag : visit.flag) {
        // The hero stands exactly at the flag, the others near it.
        const Vec2 destination = isHero ? *flag : ServerFindPositionNear(link, *flag, offset);
        return {destination, Vec2Length(destination - position) > maxFlagDistance};
    }
    const Vec2 target = foePosition ? *foePosition : ServerGetPlayerPosition(visit);
    return {ServerFindPositionNear(link, target, offset), Vec2Length(target - position) > MAX_DISTANCE};
}

}  // namespace

void ServerFollow(ServerLink& link, u32 agent, Vec2 offset) {
    ServerVisit& visit = link.visit;
    const auto found = visit.places.find(agent);
    if (found == visit.places.end())
        return;
    const Vec2 position = found->second;
    const bool isHero = agent == HERO_AGENT;

    u32 foe = 0;
    if (!isHero || visit.hero.mode != HERO_AVOID)
        foe = ServerFindFoe(visit, isHero ? visit.hero.target : 0);
    const bool isFighting = foe && ServerCanFight(visit);
    const std::optional<Vec2> foePosition = isFighting ? std::optional(visit.places[foe]) : std::nullopt;

    const Walk walk = PlanWalk(link, agent, offset, foePosition);
    u32 nextMs = SERVER_ATTACK_MS;
    if (walk.isNeeded) {
        const u32 walkMs = ServerWalkAgent(link, agent, walk.destination);
        if (isFighting)
            nextMs = std::max(nextMs, walkMs);
    } else if (isFighting && Vec2Length(*foePosition - position) <= MAX_DISTANCE) {
        ServerAttackFoeOnce(link, agent, foe);
    }
    link.Schedule(nextMs, [=, &link] { ServerFollow(link, agent, offset); });
}

void ServerHeroOnMapEntered(ServerLink& link) {
    constexpr u32 isEnabled = 0;
    link.Send(MSG_HERO_AVAILABLE, HERO_NUMBER, LEVEL, PROFESSION, 0, CHARACTER_GUARD_FILE, 0, 0, isEnabled);
    if (link.world.Build().hasHero)
        JoinParty(link);
}

bool ServerHeroHandleMessage(ServerLink& link, const u32* record) {
    bool& isInParty = link.world.Build().hasHero;
    const u32 agent = record[1];                    // for REQUEST_ADD_HERO, it is the hero's number instead
    switch (record[0]) {
    case REQUEST_ADD_HERO:
        if (agent == HERO_NUMBER && !isInParty && !ServerIsPartyFull(link)) {
            isInParty = true;
            JoinParty(link);
        }
        return true;
    case REQUEST_REMOVE_HERO:
        if (std::exchange(isInParty, false))
            LeaveParty(link);
        return true;
    case REQUEST_HERO_MODE:
        link.visit.hero.mode = record[2];
        link.Send(MSG_HERO_MODE, agent, link.visit.hero.mode);
        return true;
    case REQUEST_HERO_TARGET:
    case REQUEST_HERO_DROP_BUNDLE:
        link.visit.hero.target = record[0] == REQUEST_HERO_TARGET ? record[2] : 0;
        link.Send(MSG_HERO_TARGET, agent, link.visit.hero.target);
        return true;
    case REQUEST_HERO_FLAG: {
        const MapPoint flag = std::get<1>(CharMsgSend30.Take(record));
        link.visit.hero.flag = GetFlagPosition(flag);
        link.Send(MSG_HERO_FLAG, agent, flag.x, flag.y, flag.plane);
        return true;
    }
    case REQUEST_PARTY_FLAG: {                   // for all companions without a flag of their own
        const MapPoint flag = std::get<0>(CharMsgSend31.Take(record));
        link.visit.flag = GetFlagPosition(flag);
        link.Send(MSG_PARTY_FLAG, flag.x, flag.y, flag.plane);
        return true;
    }
    case REQUEST_EQUIP_HERO: ServerClerk(link).EquipHero(record[2]); return true;
    case REQUEST_UNEQUIP_HERO: {
        const u32 slot = record[2], bag = record[3], bagSlot = record[4];
        ServerClerk clerk(link);
        clerk.Move(clerk.FindItemAt(SERVER_HERO_WORN, slot), bag, bagSlot);
        return true;
    }
    default: return false;
    }
}
