#include "Practice/ServerHero.h"
#include "Game/Client/ChCliHero.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/CharProperty.h"
#include "Net/Conn/CharMsg.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/CharacterFiles.h"
#include "Practice/ServerClerk.h"
#include "Practice/ServerFight.h"
#include "Practice/ServerSkill.h"
#include "Practice/ServerSocial.h"

namespace {

constexpr u32 HERO_NUMBER = 2, HERO_AGENT = SERVER_HERO, HERO_NAME = 100'914, HERO_LEVEL = 12, HERO_PROFESSION = 2;
constexpr u32 HERO_ENERGY = 25;
constexpr Vec2 HERO_OFFSET = {-80, 0};              // from the player

// Adds the hero next to the player, with the weapons that the player has given to the hero.
void JoinParty(ServerLink& link) {
    const Vec2 position = ServerFindPositionNear(link, ServerGetPlayerPosition(link.visit), HERO_OFFSET);
    ServerAddCharacter(link, {.agent = HERO_AGENT,
                              .name = HERO_NAME,
                              .modelFile = CHARACTER_GUARD_FILE,
                              .position = position,
                              .flags = CHAR_ALLIED,
                              .group = SERVER_PLAYER_GROUP,
                              .level = HERO_LEVEL});
    link.Send(MSG_AGENT_FLAGS, HERO_AGENT, SERVER_GIVES_WAY);
    link.Send(MSG_PROPERTY, PROPERTY_ENERGY_MAXIMUM, HERO_AGENT, HERO_ENERGY);
    link.Send(MSG_HERO_ACTIVATED, HERO_NUMBER, HERO_AGENT, SERVER_HERO_INVENTORY, u32(HERO_GUARD));
    ServerSkillOnHeroJoined(link, HERO_AGENT, HERO_PROFESSION);
    link.Send(MSG_HERO_JOINED, SERVER_PARTY, SERVER_PLAYER, HERO_AGENT, HERO_NUMBER, HERO_LEVEL);
    for (u32 slot : {EQUIP_MAIN_HAND, EQUIP_OFF_HAND})
        link.Send(MSG_EQUIPMENT_PIECE, HERO_AGENT, slot, ServerClerk(link).FindItemAt(SERVER_HERO_WORN, slot));
    link.visit.hero = {.mode = HERO_GUARD};
    ServerFollow(link, HERO_AGENT, HERO_OFFSET);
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
    const bool hasOwnFlag = isHero && visit.hero.flag;
    const std::optional<Vec2>& flag = hasOwnFlag ? visit.hero.flag : visit.flag;
    if (flag) {
        // The hero stands exactly at the flag, the others near it.
        const Vec2 destination = isHero ? *flag : ServerFindPositionNear(link, *flag, offset);
        return {destination, Vec2Length(destination - position) > maxFlagDistance};
    }
    // Without a flag, any position near the foe or the player is good enough.
    const Vec2 target = foePosition ? *foePosition : ServerGetPlayerPosition(visit);
    return {ServerFindPositionNear(link, target, offset), Vec2Length(target - position) > MAX_DISTANCE};
}

// Returns the foe that a companion of the player fights, or 0. The player can choose one for the hero, or order the
// hero to avoid fights.
u32 ChooseFoe(const ServerVisit& visit, u32 agent) {
    if (agent != HERO_AGENT)
        return ServerFindFoe(visit, 0);
    if (visit.hero.mode == HERO_AVOID)
        return 0;
    return ServerFindFoe(visit, visit.hero.target);
}

}  // namespace

// Makes a companion of the player take the next step: walk, attack or wait. Repeats itself until the companion has left
// the party.
void ServerFollow(ServerLink& link, u32 agent, Vec2 offset) {
    ServerVisit& visit = link.visit;
    const auto found = visit.places.find(agent);
    if (found == visit.places.end())
        return;
    const Vec2 position = found->second;
    const u32 foe = ChooseFoe(visit, agent);
    const bool isFighting = foe && ServerCanFight(visit);
    std::optional<Vec2> foePosition;
    if (isFighting)
        foePosition = visit.places[foe];

    const Walk walk = PlanWalk(link, agent, offset, foePosition);
    u32 nextMs = SERVER_ATTACK_MS;
    if (walk.isNeeded) {
        const u32 walkMs = ServerWalkAgent(link, agent, walk.destination);
        // In a fight, wait until the companion has arrived. Otherwise plan again earlier, because the player may move
        // on.
        if (isFighting)
            nextMs = std::max(nextMs, walkMs);
    } else if (isFighting && !ServerIsWalking(visit, agent) && Vec2Length(*foePosition - position) <= MAX_DISTANCE) {
        ServerAttackFoeOnce(link, agent, foe);
    }
    link.Schedule(nextMs, [=, &link] { ServerFollow(link, agent, offset); });
}

void ServerHeroOnMapEntered(ServerLink& link) {
    constexpr u32 isEnabled = 0;
    link.Send(MSG_HERO_AVAILABLE, HERO_NUMBER, HERO_LEVEL, HERO_PROFESSION, 0, CHARACTER_GUARD_FILE, 0, 0, isEnabled);
    if (link.world.Build().hasHero)
        JoinParty(link);
}

// Handles orders to companions: how and whom to fight, and where to stand. Returns false if the message is another
// request.
static bool HandleOrder(ServerLink& link, const u32* record) {
    const u32 agent = record[1];                    // the hero, except in REQUEST_PARTY_FLAG
    switch (record[0]) {
    case REQUEST_HERO_MODE:
        link.visit.hero.mode = record[2];
        link.Send(MSG_HERO_MODE, agent, link.visit.hero.mode);
        return true;
    case REQUEST_HERO_TARGET:
        link.visit.hero.target = record[2];
        link.Send(MSG_HERO_TARGET, agent, link.visit.hero.target);
        return true;
    case REQUEST_DROP_HERO_BUNDLE:                  // also makes the hero forget its target
        link.visit.hero.target = 0;
        link.Send(MSG_HERO_TARGET, agent, 0);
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
    default: return false;
    }
}

// Handles requests about the hero. Returns false if the message is for another module.
bool ServerHeroHandleMessage(ServerLink& link, const u32* record) {
    if (HandleOrder(link, record))
        return true;
    bool& isInParty = link.world.Build().hasHero;
    switch (record[0]) {
    case REQUEST_ADD_HERO: {
        const u32 heroNumber = record[1];
        if (heroNumber == HERO_NUMBER && !isInParty && !ServerIsPartyFull(link)) {
            isInParty = true;
            if (!link.visit.isLoading)              // otherwise, the hero joins when the client has loaded the map
                JoinParty(link);
            ServerUpdateListing(link);
        }
        return true;
    }
    case REQUEST_REMOVE_HERO:
        if (isInParty) {
            isInParty = false;
            LeaveParty(link);
            ServerUpdateListing(link);
        }
        return true;
    case REQUEST_EQUIP_HERO: {
        const u32 item = record[2];
        ServerClerk(link).EquipHero(item);
        return true;
    }
    case REQUEST_UNEQUIP_HERO: {
        const u32 slot = record[2], bag = record[3], bagSlot = record[4];
        ServerClerk clerk(link);
        clerk.Move(clerk.FindItemAt(SERVER_HERO_WORN, slot), bag, bagSlot);
        return true;
    }
    default: return false;
    }
}
