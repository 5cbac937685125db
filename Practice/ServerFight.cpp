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
constexpr u32 FORM = 4, FORM_SIZE = 150 << 24;              // what it is seen as; in per cent
constexpr s32 BADLY_HURT = SERVER_NPC_HEALTH / 2;

constexpr u32 SWING_MS = SERVER_SWING_MS, LYING_MS = 8000;

// Death has emptied both bars.
void Raise(ServerLink& link, u32 agent) {
    constexpr u32 risesMs = 500;
    link.Send(MSG_FIGHT_STATE, agent, 0);
    if (agent == FOE)
        link.Send(MSG_SHOWN_CHARACTER, FOE, 0);
    link.Later(risesMs, [&link, agent] {
        (agent == OWN ? link.visit.health : link.visit.foeHealth) = agent == OWN ? SERVER_HEALTH : SERVER_NPC_HEALTH;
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
    const Vec2 place = visit.places[FOE];
    const bool givesUp = !ServerCanFight(visit);
    u32 nextMs = everyMs;
    if (givesUp || Vec2Length(player - place) > REACH) {
        const Vec2 goal = givesUp ? FOE_HOME : player + Vec2Normalize(place - player) * beside;
        nextMs = std::max(nextMs, ServerWalk(link, FOE, goal));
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
                return link.Send(MSG_ACTS_ON, PROPERTY_HIT_KIND, OWN, FOE, 0);      // blocked
            const u32 spared = ServerClerk(link).SumWorn(SERVER_ARMOR) + ServerGetEffect(link, SERVER_IS_SPARED);
            if (const u32 energy = ServerGetEffect(link, SERVER_WINS_ENERGY))
                ServerGainEnergy(link, energy);
            HurtPlayer(link, std::max(unarmored - s32(spared), 1));
        });
    }
    link.Later(nextMs, [&link] { StrikeBack(link); });
}

// Somebody else may have been faster.
void Land(ServerLink& link, u32 agent) {
    const bool isInTime = link.visit.foeHealth > 0;
    link.Send(MSG_PROPERTY, isInTime ? PROPERTY_HIT : PROPERTY_CANCEL_ATTACK, agent, 0);
    if (isInTime)
        ServerHurtFoe(link, ServerRollDamage(link, agent), agent);
}

}  // namespace

void ServerFightEnter(ServerLink& link) {
    if (link.visit.IsOutpost())
        return;
    ServerAddCharacter(link, {FOE, FOE_NAME, FIGURE_SPIRIT_FILE, FOE_HOME, 0, SERVER_FOE_GROUP, FOE_LEVEL});
    link.Send(MSG_AGENT_FLAGS, FOE, SERVER_IS_NO_OBSTACLE);         // a spirit
    link.Send(MSG_CHARACTER, FORM, FIGURE_SPIRIT_FILE, 0, FORM_SIZE, 0, 0, 0, FOE_LEVEL, ServerCoded(FOE_NAME).c_str());
}

bool ServerCanFight(const ServerVisit& visit) {
    return visit.foeHealth > 0 && visit.health > 0 && !visit.IsOutpost() &&
           Vec2Length(ServerGetPlayerPlace(visit) - FOE_HOME) <= FURTHEST_FROM_HOME;
}

void ServerFightFoe(ServerLink& link) {
    if (link.visit.foeHealth <= 0)
        return;
    link.Send(MSG_ACTS_ON, PROPERTY_ATTACK, OWN, FOE, 0);
    ServerThen(link, SWING_MS / 2, [&link] { Land(link, OWN); });
    ServerThen(link, SWING_MS, [&link] { ServerFightFoe(link); });
}

void ServerArm(ServerLink& link, u32 agent) {
    link.Send(MSG_AGENT_FLAGS, agent, SERVER_GIVES_WAY);
    link.Send(MSG_EQUIPMENT_PIECE, agent, EQUIP_MAIN_HAND, ServerClerk(link).Show(ServerGetSword()));
}

void ServerStrikeFoe(ServerLink& link, u32 agent) {
    link.Send(MSG_ACTS_ON, PROPERTY_ATTACK, agent, FOE, 0);
    link.Later(SWING_MS / 2, [&link, agent] {
        if (link.visit.places.contains(agent))
            Land(link, agent);
    });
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
    const ServerItem sword = ServerGetSword();
    const ServerItem* weapon = agent == OWN           ? clerk.Find(clerk.At(SERVER_WORN, EQUIP_MAIN_HAND))
                               : agent == SERVER_HERO ? clerk.Find(clerk.At(SERVER_HERO_WORN, EQUIP_MAIN_HAND))
                                                      : &sword;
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

void ServerHurtFoe(ServerLink& link, s32 points, u32 by, u32 skill) {
    constexpr u32 surpriseMs = 700;
    ServerVisit& visit = link.visit;
    if (visit.foeHealth <= 0 || visit.IsOutpost())
        return;
    if (skill)
        link.Send(MSG_PROPERTY, PROPERTY_PREPARED_VALUE, FOE, skill);
    link.Send(MSG_HARM, PROPERTY_DAMAGE, FOE, by, -f32(points) / SERVER_NPC_HEALTH);
    if (!std::exchange(visit.isFoeAngry, true))
        link.Later(surpriseMs, [&link] { StrikeBack(link); });
    const bool wasWell = visit.foeHealth > BADLY_HURT;
    if ((visit.foeHealth -= points) > 0) {
        if (wasWell && visit.foeHealth <= BADLY_HURT)
            link.Send(MSG_SHOWN_CHARACTER, FOE, FORM);
        return;
    }
    ServerStop(link, FOE);
    link.Send(MSG_FIGHT_STATE, FOE, COMBAT_DEAD);
    ServerGainExperience(link, FOE_EXPERIENCE);
    ServerDropLoot(link, visit.places[FOE]);
    ServerQuestFoeFell(link);
    ServerMissionFoeFell(link);
    if (std::exchange(visit.hero.target, 0))
        link.Send(MSG_HERO_TARGET, SERVER_HERO, 0);
    link.Later(LYING_MS, [&link] { Raise(link, FOE); });
}
