#include "Practice/ServerFight.h"
#include "Game/Client/ChCliObject.h"
#include "Game/Client/CharProperty.h"
#include "Item/ItCliContext.h"
#include "Practice/CharacterFiles.h"
#include "Practice/ServerClerk.h"
#include "Practice/ServerCodes.h"
#include "Practice/ServerGoods.h"
#include "Practice/ServerHero.h"
#include "Practice/ServerLink.h"
#include "Practice/ServerMission.h"
#include "Practice/ServerQuest.h"
#include "Practice/ServerSkill.h"

namespace {

constexpr u32 OWN = SERVER_PLAYER_AGENT;
constexpr u32 FOE_NAME = 100'901, FOE_LEVEL = 12, FOE_EXPERIENCE = 140;
constexpr Vec2 FOE_HOME = {150, 520};
constexpr struct { u32 agent; Vec2 home; } COMPANIONS[] = {         // on the mission
    {80, {60, 560}}, {81, {240, 560}}, {82, {90, 640}}, {83, {210, 640}},
};
constexpr f32 REACH = 120, FURTHEST_FROM_HOME = 900;
constexpr u32 FORM = 4, FORM_SIZE = 150 << 24;              // what it is seen as; in per cent
constexpr s32 BADLY_HURT = SERVER_NPC_HEALTH / 2;

constexpr u32 SWING_MS = SERVER_ATTACK_MS, LYING_MS = 8000;

// Death has emptied both bars.
void Raise(ServerLink& link, u32 agent) {
    constexpr u32 risesMs = 500;
    link.Send(MSG_COMBAT_STATE, agent, 0);
    if (agent != OWN)
        link.Send(MSG_SHOWN_CHARACTER, agent, 0);
    else
        link.visit.health = SERVER_HEALTH;              // he may run at once
    link.Schedule(risesMs, [&link, agent] {
        if (agent != OWN)
            link.visit.foes[agent].health = SERVER_NPC_HEALTH;
        link.Send(MSG_PROPERTY, PROPERTY_REVIVED, agent, 0);
        if (agent == OWN)
            ServerRestoreEnergy(link);
    });
}

// Who is killed comes to himself where he entered the map.
void HurtPlayer(ServerLink& link, u32 foe, s32 points) {
    link.Send(MSG_FLOAT_PROPERTY_WITH_TARGET, PROPERTY_DAMAGE, OWN, foe, -f32(points) / SERVER_HEALTH);
    if ((link.visit.health -= points) > 0)
        return;
    ServerStopAgent(link, OWN);
    link.Send(MSG_COMBAT_STATE, OWN, COMBAT_DEAD);
    link.Schedule(LYING_MS, [&link] {
        link.visit.from = link.visit.to = {0, 0};
        link.Send(MSG_AGENT_POSITION, OWN, 0, 0, 0);
        Raise(link, OWN);
    });
}

void Calm(ServerLink& link, u32 foe) {
    constexpr u32 restMs = 4000;
    link.visit.foes[foe].isFighting = false;
    link.Schedule(restMs, [&link] {
        if (std::ranges::none_of(link.visit.foes, [](const auto& each) { return each.second.isAngry; }))
            ServerHealPlayer(link, SERVER_HEALTH);
    });
}

// Returns the point beside the player that is nearest to this foe, outside of houses and away from the other foes.
Vec2 FindPlaceToStrike(ServerLink& link, u32 foe) {
    constexpr f32 distances[] = {70, 110}, apart = 45, step = 0.35f;    // the last one in radians
    const ServerVisit& visit = link.visit;
    const Vec2 player = ServerGetPlayerPosition(visit), toFoe = visit.places.at(foe) - player;
    const auto isFree = [&](Vec2 point) {
        return ServerIsWalkable(link, point) && std::ranges::none_of(visit.foes, [&](const auto& other) {
            return other.first != foe && Vec2Length(visit.places.at(other.first) - point) < apart;
        });
    };
    const f32 nearest = std::atan2(toFoe.y, toFoe.x);
    for (f32 distance : distances)
        for (f32 turn = 0; turn < TURN / 2; turn += step)
            for (f32 angle : {nearest + turn, nearest - turn}) {
                const Vec2 point = player + Vec2{std::cos(angle), std::sin(angle)} * distance;
                if (isFree(point))
                    return point;
            }
    return player + Vec2Normalize(toFoe) * distances[0];
}

void StrikeBack(ServerLink& link, u32 foe) {
    constexpr u32 everyMs = 2000;
    constexpr s32 unarmored = 70;
    ServerVisit& visit = link.visit;
    if (!ServerIsLivingFoe(visit, foe))
        return Calm(link, foe);
    const Vec2 player = ServerGetPlayerPosition(visit);
    const Vec2 place = visit.places[foe];
    const bool givesUp = !ServerCanFight(visit);
    u32 nextMs = everyMs;
    if (givesUp || Vec2Length(player - place) > REACH) {
        const Vec2 goal = givesUp ? visit.foes[foe].home : FindPlaceToStrike(link, foe);
        nextMs = std::max(nextMs, ServerWalkAgent(link, foe, goal));
        if (const u32 harm = goal == place ? 0 : ServerGetEffect(link, SERVER_EFFECT_WALK_DAMAGE))
            ServerHurtFoe(link, foe, s32(harm));
        if (givesUp)
            return Calm(link, foe);
    } else {
        link.Send(MSG_PROPERTY_WITH_TARGET, PROPERTY_ATTACK, foe, OWN, 0);
        link.Schedule(SWING_MS / 2, [&link, foe] {
            if (!ServerIsLivingFoe(link.visit, foe) || link.visit.health <= 0)
                return;
            link.Send(MSG_PROPERTY, PROPERTY_HIT, foe, 0);
            if (std::uniform_int_distribution(1u, 100u)(link.visit.dice) <= ServerGetEffect(link, SERVER_EFFECT_BLOCK_CHANCE))
                return link.Send(MSG_PROPERTY_WITH_TARGET, PROPERTY_HIT_KIND, OWN, foe, 0);            // blocked
            const u32 spared = ServerClerk(link).SumWornModifier(SERVER_ARMOR) + ServerGetEffect(link, SERVER_EFFECT_ARMOR);
            if (const u32 energy = ServerGetEffect(link, SERVER_EFFECT_ENERGY_WHEN_HIT))
                ServerGainEnergy(link, energy);
            const s32 weakness = foe == SERVER_FOE ? 1 : s32(std::size(COMPANIONS));     // together they are like it
            HurtPlayer(link, foe, std::max((unarmored - s32(spared)) / weakness, 1));
        });
    }
    link.Schedule(nextMs, [&link, foe] { StrikeBack(link, foe); });
}

// Somebody else may have been faster.
void Land(ServerLink& link, u32 agent, u32 foe) {
    const bool isInTime = ServerIsLivingFoe(link.visit, foe);
    link.Send(MSG_PROPERTY, isInTime ? PROPERTY_HIT : PROPERTY_CANCEL_ATTACK, agent, 0);
    if (isInTime)
        ServerHurtFoe(link, foe, ServerRollDamage(link, agent), agent);
}

}  // namespace

void ServerFightOnMapEntered(ServerLink& link) {
    if (link.visit.IsOutpost())
        return;
    const auto add = [&link](u32 foe, Vec2 home) {
        ServerAddCharacter(link, {foe, FOE_NAME, CHARACTER_SPIRIT_FILE, home, 0, SERVER_FOE_GROUP, FOE_LEVEL});
        link.Send(MSG_AGENT_FLAGS, foe, SERVER_NO_OBSTACLE);        // a spirit
        link.visit.foes[foe] = {home};
    };
    add(SERVER_FOE, FOE_HOME);
    if (link.visit.isMission)
        for (const auto& [foe, home] : COMPANIONS)
            add(foe, home);
    link.Send(MSG_CHARACTER, FORM, CHARACTER_SPIRIT_FILE, 0, FORM_SIZE, 0, 0, 0, FOE_LEVEL,
              ServerCoded(FOE_NAME).c_str());
}

bool ServerIsLivingFoe(const ServerVisit& visit, u32 agent) {
    const auto foe = visit.foes.find(agent);
    return foe != visit.foes.end() && foe->second.health > 0;
}

u32 ServerFindFoe(const ServerVisit& visit, u32 wanted) {
    if (ServerIsLivingFoe(visit, wanted))
        return wanted;
    for (const auto& [agent, foe] : visit.foes)
        if (foe.isFighting && foe.health > 0)
            return agent;
    return 0;
}

bool ServerCanFight(const ServerVisit& visit) {
    return visit.health > 0 && Vec2Length(ServerGetPlayerPosition(visit) - FOE_HOME) <= FURTHEST_FROM_HOME;
}

void ServerAttackFoe(ServerLink& link, u32 foe) {
    if (!ServerIsLivingFoe(link.visit, foe) || link.visit.health <= 0)
        return;
    link.Send(MSG_PROPERTY_WITH_TARGET, PROPERTY_ATTACK, OWN, foe, 0);
    ServerContinueOrder(link, SWING_MS / 2, [&link, foe] { Land(link, OWN, foe); });
    ServerContinueOrder(link, SWING_MS, [&link, foe] { ServerAttackFoe(link, foe); });
}

void ServerGiveSword(ServerLink& link, u32 agent) {
    link.Send(MSG_AGENT_FLAGS, agent, SERVER_GIVES_WAY);
    link.Send(MSG_EQUIPMENT_PIECE, agent, EQUIP_MAIN_HAND, ServerClerk(link).SendNewItem(ServerGetSword()));
}

void ServerStrikeFoe(ServerLink& link, u32 agent, u32 foe) {
    link.Send(MSG_PROPERTY_WITH_TARGET, PROPERTY_ATTACK, agent, foe, 0);
    link.Schedule(SWING_MS / 2, [&link, agent, foe] {
        if (link.visit.places.contains(agent))
            Land(link, agent, foe);
    });
}

void ServerHealPlayer(ServerLink& link, s32 points) {
    s32& health = link.visit.health;
    points = std::min(points, SERVER_HEALTH - health);
    if (health <= 0 || !points)
        return;
    health += points;
    link.Send(MSG_FLOAT_PROPERTY_WITH_TARGET, PROPERTY_HEALTH_CHANGE, OWN, OWN, f32(points) / SERVER_HEALTH);
}

// Who can't handle his weapon does half its damage.
s32 ServerRollDamage(ServerLink& link, u32 agent) {
    u32 from = 6, to = 10, more = 0;                // with bare hands
    bool isSkilled = true;
    ServerClerk clerk(link);
    const ServerItem sword = ServerGetSword();
    const ServerItem* weapon = agent == OWN           ? clerk.Find(clerk.FindItemAt(SERVER_WORN, EQUIP_MAIN_HAND))
                               : agent == SERVER_HERO ? clerk.Find(clerk.FindItemAt(SERVER_HERO_WORN, EQUIP_MAIN_HAND))
                                                      : &sword;
    for (u32 word : weapon ? ServerGetModifiers(*weapon) : std::vector<u32>()) {
        const auto [id, first, second] = ItemClient::ModifierWord(word);
        if (id == SERVER_DAMAGE)
            std::tie(from, to) = std::pair(first, second);
        else if (id == SERVER_BONUS_DAMAGE)
            more += first;
        else if (id == ItemClient::MODIFIER_REQUIREMENT)
            isSkilled = ServerGetRank(link, agent, first) >= second;
    }
    const u32 usual = std::uniform_int_distribution(from, to)(link.visit.dice) + more,
              damage = usual + usual * ServerGetEffect(link, SERVER_EFFECT_DAMAGE) / 100;
    return s32(isSkilled ? damage : damage / 2);
}

void ServerHurtFoe(ServerLink& link, u32 foe, s32 points, u32 by, u32 skill) {
    constexpr u32 surpriseMs = 700, lyingAmongOthersMs = 60'000;        // or nobody would ever be done with them
    ServerVisit& visit = link.visit;
    if (!ServerIsLivingFoe(visit, foe))
        return;
    if (skill)
        link.Send(MSG_PROPERTY, PROPERTY_PREPARED_VALUE, foe, skill);
    link.Send(MSG_FLOAT_PROPERTY_WITH_TARGET, PROPERTY_DAMAGE, foe, by, -f32(points) / SERVER_NPC_HEALTH);
    for (auto& [each, state] : visit.foes)
        if (!std::exchange(state.isFighting, true))
            link.Schedule(surpriseMs, [&link, each] { StrikeBack(link, each); });
    s32& health = visit.foes[foe].health;
    const bool wasWell = health > BADLY_HURT;
    if ((health -= points) > 0) {
        if (wasWell && health <= BADLY_HURT)
            link.Send(MSG_SHOWN_CHARACTER, foe, FORM);
        return;
    }
    ServerStopAgent(link, foe);
    link.Send(MSG_COMBAT_STATE, foe, COMBAT_DEAD);
    ServerGainExperience(link, FOE_EXPERIENCE);
    ServerDropLoot(link, visit.places[foe]);
    ServerQuestOnFoeKilled(link);
    ServerMissionOnFoeKilled(link);
    if (visit.hero.target == foe)
        link.Send(MSG_HERO_TARGET, SERVER_HERO, visit.hero.target = 0);
    link.Schedule(visit.isMission ? lyingAmongOthersMs : LYING_MS, [&link, foe] { Raise(link, foe); });
}
