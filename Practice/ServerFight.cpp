#include "Practice/ServerFight.h"
#include "Game/Client/ChCliObject.h"
#include "Game/Client/CharProperty.h"
#include "Practice/FigureFiles.h"
#include "Practice/ServerCodes.h"
#include "Practice/ServerItems.h"
#include "Practice/ServerLink.h"
#include "Practice/ServerMission.h"
#include "Practice/ServerQuest.h"
#include "Practice/ServerSkill.h"

namespace {

constexpr u32 OWN = SERVER_OWN_AGENT, FOE = SERVER_FOE;
constexpr u32 FOE_NAME = 100'901, FOE_LEVEL = 5, FOE_EXPERIENCE = 140;
constexpr Vec2 FOE_HOME = {150, 520};
constexpr f32 REACH = 120, FURTHEST_FROM_HOME = 900;

constexpr f32 SWING_SECONDS = 1.3f;
constexpr u32 SWING_MS = u32(SWING_SECONDS * 1000), LYING_MS = 8000;

// Death has emptied both bars.
void Raise(ServerLink& link, u32 agent, f32& health) {
    constexpr u32 risesMs = 500;
    health = 1;
    link.Send(MSG_FIGHT_STATE, agent, 0);
    link.Send(MSG_AGENT_FLAGS, agent, SERVER_COLLIDES);
    link.Later(risesMs, [&link, agent] {
        link.Send(MSG_PROPERTY, PROPERTY_REVIVED, agent, 0);
        if (agent == OWN)
            ServerRestoreEnergy(link);
    });
}

// Who is killed comes to himself where he entered the map.
void HurtPlayer(ServerLink& link, f32 fraction) {
    f32& health = link.visit.health;
    link.Send(MSG_HARM, PROPERTY_DAMAGE, OWN, FOE, -fraction);
    if ((health -= fraction) > 0)
        return;
    ++link.visit.order;
    link.Send(MSG_FIGHT_STATE, OWN, COMBAT_DEAD);
    link.Later(LYING_MS, [&link] {
        link.visit.from = link.visit.to = {0, 0};
        link.Send(MSG_AGENT_PLACE, OWN, 0, 0, 0);
        Raise(link, OWN, link.visit.health);
    });
}

void Calm(ServerLink& link) {
    constexpr u32 restMs = 4000;
    link.visit.isFoeAngry = false;
    link.Later(restMs, [&link] {
        f32& health = link.visit.health;
        if (!link.visit.isFoeAngry && health > 0 && health < 1)
            link.Send(MSG_HARM, PROPERTY_HEALTH_CHANGE, OWN, OWN, 1 - std::exchange(health, 1));
    });
}

void StrikeBack(ServerLink& link) {
    constexpr u32 everyMs = 2000;
    constexpr f32 beside = 70, damage = 0.09f;
    ServerVisit& visit = link.visit;
    if (visit.foeHealth <= 0)
        return Calm(link);
    const Vec2 player = ServerGetPlayerPlace(visit);
    Vec2& place = visit.places[FOE];
    const bool givesUp = visit.health <= 0 || Vec2Length(player - FOE_HOME) > FURTHEST_FROM_HOME;
    if (givesUp || Vec2Length(player - place) > REACH) {
        place = givesUp ? FOE_HOME : player + Vec2Normalize(place - player) * beside;
        link.Send(MSG_AGENT_WALKS, FOE, place.x, place.y, 0, 0);
        if (givesUp)
            return Calm(link);
    } else {
        link.Send(MSG_ACTS_ON, PROPERTY_ATTACK, FOE, OWN, 0);
        link.Later(SWING_MS / 2, [&link] {
            if (link.visit.foeHealth <= 0 || link.visit.health <= 0)
                return;
            link.Send(MSG_PROPERTY, PROPERTY_HIT, FOE, 0);
            HurtPlayer(link, damage);
        });
    }
    link.Later(everyMs, [&link] { StrikeBack(link); });
}

}  // namespace

void ServerFightEnter(ServerLink& link) {
    link.Send(MSG_ATTACK_TIME, OWN, SWING_SECONDS, 1.0f);
    if (link.visit.IsOutpost())
        return;
    ServerAddCharacter(link, {FOE, FOE_NAME, FIGURE_SPIRIT_FILE, FOE_HOME, 0, SERVER_FOE_GROUP, FOE_LEVEL});
    link.Send(MSG_ATTACK_TIME, FOE, SWING_SECONDS, 1.0f);
}

void ServerFightFoe(ServerLink& link) {
    if (link.visit.foeHealth <= 0)
        return;
    link.Send(MSG_ACTS_ON, PROPERTY_ATTACK, OWN, FOE, 0);
    ServerThen(link, SWING_MS / 2, [&link] {
        link.Send(MSG_PROPERTY, PROPERTY_HIT, OWN, 0);
        ServerHurtFoe(link, 0.21f);
    });
    ServerThen(link, SWING_MS, [&link] { ServerFightFoe(link); });
}

void ServerHurtFoe(ServerLink& link, f32 fraction, u32 by) {
    constexpr u32 surpriseMs = 700;
    ServerVisit& visit = link.visit;
    if (visit.foeHealth <= 0 || visit.IsOutpost())
        return;
    link.Send(MSG_HARM, PROPERTY_DAMAGE, FOE, by, -fraction);
    if (!std::exchange(visit.isFoeAngry, true))
        link.Later(surpriseMs, [&link] { StrikeBack(link); });
    if ((visit.foeHealth -= fraction) > 0)
        return;
    link.Send(MSG_FIGHT_STATE, FOE, COMBAT_DEAD);
    link.Send(MSG_AGENT_FLAGS, FOE, SERVER_IS_NO_OBSTACLE);
    ServerGainExperience(link, FOE_EXPERIENCE);
    ServerDropLoot(link, visit.places[FOE]);
    ServerQuestFoeFell(link);
    ServerMissionFoeFell(link);
    link.Later(LYING_MS, [&link] { Raise(link, FOE, link.visit.foeHealth); });
}
