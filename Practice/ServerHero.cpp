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

constexpr u32 HERO = 2, AGENT = SERVER_HERO, NAME = 100'914, LEVEL = 12, PROFESSION = 2;
constexpr u32 ENERGY = 25;
constexpr Vec2 BESIDE = {-80, 0};

void Join(ServerLink& link) {
    const Vec2 place = ServerFindPositionNear(link, ServerGetPlayerPosition(link.visit), BESIDE);
    ServerAddCharacter(link, {AGENT, NAME, CHARACTER_GUARD_FILE, place, CHAR_ALLIED, SERVER_PLAYER_GROUP, LEVEL});
    link.Send(MSG_AGENT_FLAGS, AGENT, SERVER_GIVES_WAY);
    link.Send(MSG_PROPERTY, PROPERTY_ENERGY_MAXIMUM, AGENT, ENERGY);
    link.Send(MSG_HERO_ACTIVATED, HERO, AGENT, SERVER_HERO_INVENTORY, u32(HERO_GUARD));
    ServerSkillOnHeroJoined(link, AGENT, PROFESSION);
    link.Send(MSG_HERO_JOINED, SERVER_PARTY, SERVER_PLAYER, AGENT, HERO, LEVEL);
    for (u32 slot : {EQUIP_MAIN_HAND, EQUIP_OFF_HAND})
        link.Send(MSG_EQUIPMENT_PIECE, AGENT, slot, ServerClerk(link).FindItemAt(SERVER_HERO_WORN, slot));
    link.visit.hero = {.mode = HERO_GUARD};
    ServerFollow(link, AGENT, BESIDE);
}

void Leave(ServerLink& link) {
    link.visit.places.erase(AGENT);
    link.Send(MSG_HERO_LEFT, SERVER_PARTY, SERVER_PLAYER, AGENT);
    link.Send(MSG_HERO_DEACTIVATED, AGENT);
    link.Send(MSG_AGENT_REMOVED, AGENT);
}

std::optional<Vec2> PlaceOf(const MapPoint& point) {
    return std::isfinite(point.x) && std::isfinite(point.y) ? std::optional(point.Flat()) : std::nullopt;
}

}  // namespace

void ServerFollow(ServerLink& link, u32 agent, Vec2 beside) {
    constexpr f32 tooFar = 130, fromFlag = 1;
    ServerVisit& visit = link.visit;
    const auto found = visit.places.find(agent);
    if (found == visit.places.end())
        return;
    const bool isHero = agent == AGENT;
    const u32 enemy =
        isHero && visit.hero.mode == HERO_AVOID ? 0 : ServerFindFoe(visit, isHero ? visit.hero.target : 0);
    const bool fights = enemy && ServerCanFight(visit);
    const std::optional<Vec2>& flag = isHero && visit.hero.flag ? visit.hero.flag : visit.flag;
    const Vec2 place = found->second, foe = fights ? visit.places[enemy] : Vec2();
    const Vec2 whom = flag ? *flag : fights ? foe : ServerGetPlayerPosition(visit);
    const Vec2 goal = isHero && flag ? whom : ServerFindPositionNear(link, whom, beside);
    u32 nextMs = SERVER_ATTACK_MS;
    if (Vec2Length(flag ? goal - place : whom - place) > (flag ? fromFlag : tooFar)) {
        const u32 wayMs = ServerWalkAgent(link, agent, goal);
        nextMs = fights ? std::max(nextMs, wayMs) : nextMs;
    } else if (fights && Vec2Length(foe - place) <= tooFar) {
        ServerStrikeFoe(link, agent, enemy);
    }
    link.Schedule(nextMs, [=, &link] { ServerFollow(link, agent, beside); });
}

void ServerHeroOnMapEntered(ServerLink& link) {
    constexpr u32 isEnabled = 0;
    link.Send(MSG_HERO_AVAILABLE, HERO, LEVEL, PROFESSION, 0, CHARACTER_GUARD_FILE, 0, 0, isEnabled);
    if (link.world.Build().hasHero)
        Join(link);
}

bool ServerHeroHandleMessage(ServerLink& link, const u32* record) {
    bool& isAlong = link.world.Build().hasHero;
    const u32 agent = record[1];
    switch (record[0]) {
    case REQUEST_ADD_HERO:
        if (agent == HERO && !isAlong && !ServerIsPartyFull(link)) {
            isAlong = true;
            Join(link);
        }
        return true;
    case REQUEST_REMOVE_HERO:
        if (std::exchange(isAlong, false))
            Leave(link);
        return true;
    case REQUEST_HERO_MODE: link.Send(MSG_HERO_MODE, agent, link.visit.hero.mode = record[2]); return true;
    case REQUEST_HERO_TARGET: link.Send(MSG_HERO_TARGET, agent, link.visit.hero.target = record[2]); return true;
    case REQUEST_HERO_DROP_BUNDLE: link.Send(MSG_HERO_TARGET, agent, link.visit.hero.target = 0); return true;
    case REQUEST_HERO_FLAG: {
        const MapPoint flag = std::get<1>(CharMsgSend30.Take(record));
        link.visit.hero.flag = PlaceOf(flag);
        link.Send(MSG_HERO_FLAG, agent, flag.x, flag.y, flag.plane);
        return true;
    }
    case REQUEST_PARTY_FLAG: {                   // for all who are along and have none of their own
        const MapPoint flag = std::get<0>(CharMsgSend31.Take(record));
        link.visit.flag = PlaceOf(flag);
        link.Send(MSG_PARTY_FLAG, flag.x, flag.y, flag.plane);
        return true;
    }
    case REQUEST_EQUIP_HERO: ServerClerk(link).EquipHero(record[2]); return true;
    case REQUEST_UNEQUIP_HERO:
        ServerClerk(link).Move(ServerClerk(link).FindItemAt(SERVER_HERO_WORN, record[2]), record[3], record[4]);
        return true;
    default: return false;
    }
}
