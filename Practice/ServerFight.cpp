#include "Practice/ServerFight.h"
#include "Game/Client/ChCliObject.h"
#include "Game/Client/CharProperty.h"
#include "Item/ItCliContext.h"
#include "Practice/FigureFiles.h"
#include "Practice/ServerClerk.h"
#include "Practice/ServerCodes.h"
#include "Practice/ServerGoods.h"
#include "Practice/ServerHero.h"
#include "Practice/ServerLink.h"
#include "Practice/ServerMission.h"
#include "Practice/ServerQuest.h"
#include "Practice/ServerSkill.h"

namespace {

constexpr u32 OWN = SERVER_OWN_AGENT, FOE = SERVER_FOE;
constexpr u32 FOE_NAME = 100'901, FOE_LEVEL = 12, FOE_EXPERIENCE = 140;
constexpr Vec2 FOE_HOME = {150, 520};
constexpr f32 REACH = 120, FURTHEST_FROM_HOME = 900;

constexpr f32 SWING_SECONDS = 1.3f;
constexpr u32 SWING_MS = u32(SWING_SECONDS * 1000), LYING_MS = 8000;

// Death has emptied both bars.
void Raise(ServerLink& link, u32 agent) {
    constexpr u32 risesMs = 500;
    if (agent == OWN)
        link.visit.health = SERVER_HEALTH;
    else
        link.visit.foeHealth = SERVER_NPC_HEALTH;
    link.Send(MSG_FIGHT_STATE, agent, 0);
    link.Send(MSG_AGENT_FLAGS, agent, SERVER_COLLIDES);
    link.Later(risesMs, [&link, agent] {
        link.Send(MSG_PROPERTY, PROPERTY_REVIVED, agent, 0);
        if (agent == OWN)
            ServerRestoreEnergy(link);
    });
}

// Who is killed comes to himself where he entered the map.
void HurtPlayer(ServerLink& link, s32 points) {
    link.Send(MSG_HARM, PROPERTY_DAMAGE, OWN, FOE, -f32(points) / SERVER_HEALTH);
    if ((link.visit.health -= points) > 0)
        return;
    ++link.visit.order;
    link.Send(MSG_FIGHT_STATE, OWN, COMBAT_DEAD);
    link.Later(LYING_MS, [&link] {
        link.visit.from = link.visit.to = {0, 0};
        link.Send(MSG_AGENT_PLACE, OWN, 0, 0, 0);
        Raise(link, OWN);
    });
}

void Calm(ServerLink& link) {
    constexpr u32 restMs = 4000;
    link.visit.isFoeAngry = false;
    link.Later(restMs, [&link] {
        if (!link.visit.isFoeAngry)
            ServerHealPlayer(link, SERVER_HEALTH);
    });
}

void StrikeBack(ServerLink& link) {
    constexpr u32 everyMs = 2000;
    constexpr f32 beside = 70;
    constexpr s32 unarmored = 70;
    ServerVisit& visit = link.visit;
    if (visit.foeHealth <= 0)
        return Calm(link);
    const Vec2 player = ServerGetPlayerPlace(visit);
    Vec2& place = visit.places[FOE];
    const bool givesUp = visit.health <= 0 || Vec2Length(player - FOE_HOME) > FURTHEST_FROM_HOME;
    if (givesUp || Vec2Length(player - place) > REACH) {
        place = givesUp ? FOE_HOME : player + Vec2Normalize(place - player) * beside;
        link.Send(MSG_AGENT_WALKS, FOE, place.x, place.y, 0, 0);
        if (const u32 harm = ServerGetEffect(link, SERVER_HARMS_WALKER))
            ServerHurtFoe(link, s32(harm));
        if (givesUp)
            return Calm(link);
    } else {
        link.Send(MSG_ACTS_ON, PROPERTY_ATTACK, FOE, OWN, 0);
        link.Later(SWING_MS / 2, [&link] {
            if (link.visit.foeHealth <= 0 || link.visit.health <= 0)
                return;
            link.Send(MSG_PROPERTY, PROPERTY_HIT, FOE, 0);
            if (std::uniform_int_distribution(1u, 100u)(link.visit.dice) <= ServerGetEffect(link, SERVER_BLOCKS))
                return;
            const u32 spared = ServerClerk(link).SumWorn(SERVER_ARMOR) + ServerGetEffect(link, SERVER_IS_SPARED);
            if (const u32 energy = ServerGetEffect(link, SERVER_WINS_ENERGY))
                ServerGainEnergy(link, energy);
            HurtPlayer(link, std::max(unarmored - s32(spared), 1));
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
        ServerHurtFoe(link, ServerRollDamage(link, OWN));
    });
    ServerThen(link, SWING_MS, [&link] { ServerFightFoe(link); });
}

void ServerHealPlayer(ServerLink& link, s32 points) {
    s32& health = link.visit.health;
    points = std::min(points, SERVER_HEALTH - health);
    if (health <= 0 || !points)
        return;
    health += points;
    link.Send(MSG_HARM, PROPERTY_HEALTH_CHANGE, OWN, OWN, f32(points) / SERVER_HEALTH);
}

// Who can't handle his weapon does half its damage.
s32 ServerRollDamage(ServerLink& link, u32 agent) {
    u32 from = 6, to = 10, more = 0;                // with bare hands
    bool isSkilled = true;
    ServerClerk clerk(link);
    const ServerItem* weapon = clerk.Find(clerk.At(agent == OWN ? SERVER_WORN : SERVER_HERO_WORN, EQUIP_MAIN_HAND));
    for (u32 word : weapon ? ServerGetModifiers(*weapon) : std::vector<u32>()) {
        const auto [id, first, second] = ItemClient::ModifierWord(word);
        if (id == SERVER_DAMAGE)
            std::tie(from, to) = std::pair(first, second);
        else if (id == SERVER_MORE_DAMAGE)
            more += first;
        else if (id == ItemClient::MODIFIER_REQUIREMENT)
            isSkilled = ServerGetRank(link, agent, first) >= second;
    }
    const u32 usual = std::uniform_int_distribution(from, to)(link.visit.dice) + more,
              damage = usual + usual * ServerGetEffect(link, SERVER_STRIKES_HARDER) / 100;
    return s32(isSkilled ? damage : damage / 2);
}

void ServerHurtFoe(ServerLink& link, s32 points, u32 by) {
    constexpr u32 surpriseMs = 700;
    ServerVisit& visit = link.visit;
    if (visit.foeHealth <= 0 || visit.IsOutpost())
        return;
    link.Send(MSG_HARM, PROPERTY_DAMAGE, FOE, by, -f32(points) / SERVER_NPC_HEALTH);
    if (!std::exchange(visit.isFoeAngry, true))
        link.Later(surpriseMs, [&link] { StrikeBack(link); });
    if ((visit.foeHealth -= points) > 0)
        return;
    link.Send(MSG_FIGHT_STATE, FOE, COMBAT_DEAD);
    link.Send(MSG_AGENT_FLAGS, FOE, SERVER_IS_NO_OBSTACLE);
    ServerGainExperience(link, FOE_EXPERIENCE);
    ServerDropLoot(link, visit.places[FOE]);
    ServerQuestFoeFell(link);
    ServerMissionFoeFell(link);
    link.Later(LYING_MS, [&link] { Raise(link, FOE); });
}
