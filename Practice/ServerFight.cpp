#include "Practice/ServerFight.h"
#include "Game/Client/ChCliObject.h"
#include "Game/Client/CharProperty.h"
#include "Item/ItCliContext.h"
#include "Net/Conn/MsgNames.h"
#include "Practice/CharacterFiles.h"
#include "Practice/ServerClerk.h"
#include "Practice/ServerGoods.h"
#include "Practice/ServerHero.h"
#include "Practice/ServerLink.h"
#include "Practice/ServerMission.h"
#include "Practice/ServerQuest.h"
#include "Practice/ServerSkill.h"

namespace {

constexpr u32 PLAYER_AGENT = SERVER_PLAYER_AGENT;
constexpr u32 FOE_NAME = 100'901, PLAYER_FELL = 100'938, FOE_LEVEL = 12, FOE_EXPERIENCE = 140;
constexpr Vec2 FOE_HOME = {150, 520};
constexpr struct { u32 agent; Vec2 home; } MISSION_FOES[] = {
    {80, {60, 560}}, {81, {240, 560}}, {82, {90, 640}}, {83, {210, 640}},
};
constexpr f32 ATTACK_DISTANCE = 120, MAX_DISTANCE_FROM_HOME = 900;
// A badly damaged wisp is displayed with another definition, which makes it larger.
constexpr u32 DAMAGED_DEFINITION = 4, DAMAGED_SIZE = 150 << 24;     // the upper byte of the size is in per cent
constexpr s32 DAMAGED_HEALTH = SERVER_NPC_HEALTH / 2;

constexpr u32 ATTACK_MS = SERVER_ATTACK_MS, REVIVE_MS = 8000;

// A revived character needs this time to stand up. Until then, the client shows their health and energy as 0.
constexpr u32 STAND_UP_MS = 500;

void RevivePlayer(ServerLink& link) {
    link.Send(MSG_AGENT_STATE_AFTER_ACTIONS, PLAYER_AGENT, 0);
    link.visit.health = SERVER_HEALTH;                  // the player can run immediately
    link.Schedule(STAND_UP_MS, [&link] {
        link.Send(MSG_PROPERTY, PROPERTY_REVIVED, PLAYER_AGENT, 0);
        ServerRestoreEnergy(link);
    });
}

void ReviveFoe(ServerLink& link, u32 foe) {
    link.Send(MSG_AGENT_STATE_AFTER_ACTIONS, foe, 0);
    link.Send(MSG_SHOWN_DEFINITION, foe, 0);            // its usual form
    link.Schedule(STAND_UP_MS, [&link, foe] {
        link.visit.foes[foe].health = SERVER_NPC_HEALTH;
        link.Send(MSG_PROPERTY, PROPERTY_REVIVED, foe, 0);
        ServerWalkAgent(link, foe, link.visit.foes[foe].home);      // the foe may have died inside a house
    });
}

// Damages the player. A killed player revives at the point where players arrive.
void DamagePlayer(ServerLink& link, u32 foe, s32 points) {
    link.Send(MSG_FLOAT_PROPERTY_WITH_CAUSE, PROPERTY_DAMAGE, PLAYER_AGENT, foe, -f32(points) / SERVER_HEALTH);
    link.visit.health -= points;
    if (link.visit.health > 0)
        return;
    ServerStopAgent(link, PLAYER_AGENT);
    link.Send(MSG_AGENT_STATE_AFTER_ACTIONS, PLAYER_AGENT, COMBAT_DEAD);
    ServerSendNotice(link, PLAYER_FELL);
    link.Schedule(REVIVE_MS, [&link] {
        link.visit.from = link.visit.to = {0, 0};
        link.Send(MSG_AGENT_POSITION, PLAYER_AGENT, 0, 0, 0);
        RevivePlayer(link);
    });
}

// Ends the foe's fight. The player's health is restored if no foe fights a moment later.
void EndFight(ServerLink& link, u32 foe) {
    constexpr u32 recoveryMs = 4000;
    link.visit.foes[foe].isFighting = false;
    link.Schedule(recoveryMs, [&link] {
        if (std::ranges::none_of(link.visit.foes, [](const auto& other) { return other.second.isFighting; }))
            ServerHealPlayer(link, SERVER_HEALTH);
    });
}

// Returns the nearest position from which the foe can attack the player, outside obstacles and away from other foes.
Vec2 FindAttackPosition(ServerLink& link, u32 foe) {
    constexpr f32 distances[] = {70, 110}, minFoeDistance = 45, angleStep = 0.35f;
    const ServerVisit& visit = link.visit;
    const Vec2 player = ServerGetPlayerPosition(visit), toFoe = visit.places.at(foe) - player;
    const auto isFree = [&](Vec2 point) {
        return ServerIsWalkable(link, point) && std::ranges::none_of(visit.foes, [&](const auto& other) {
            return other.first != foe && Vec2Length(visit.places.at(other.first) - point) < minFoeDistance;
        });
    };
    const f32 foeAngle = std::atan2(toFoe.y, toFoe.x);
    for (f32 distance : distances)
        for (f32 turn = 0; turn < TURN / 2; turn += angleStep)
            for (f32 angle : {foeAngle + turn, foeAngle - turn}) {
                const Vec2 point = player + Vec2{std::cos(angle), std::sin(angle)} * distance;
                if (isFree(point))
                    return point;
            }
    return player + Vec2Normalize(toFoe) * distances[0];
}

// Completes a foe's attack on the player, who may block it. Does nothing if one of them has died in the meantime.
void HitPlayer(ServerLink& link, u32 foe) {
    constexpr s32 damageWithoutArmor = 70;
    constexpr u32 blocked = 0;
    if (!ServerIsLivingFoe(link.visit, foe) || link.visit.health <= 0)
        return;
    link.Send(MSG_PROPERTY, PROPERTY_HIT, foe, 0);
    const u32 percent = std::uniform_int_distribution(1u, 100u)(link.dice);
    if (percent <= ServerGetEffect(link, SERVER_EFFECT_BLOCK_CHANCE))
        return link.Send(MSG_PROPERTY_WITH_TARGET, PROPERTY_HIT_KIND, PLAYER_AGENT, foe, blocked);
    const u32 armor = ServerClerk(link).SumWornModifier(SERVER_ARMOR) + ServerGetEffect(link, SERVER_EFFECT_ARMOR);
    if (const u32 energy = ServerGetEffect(link, SERVER_EFFECT_ENERGY_WHEN_HIT))
        ServerGainEnergy(link, energy);
    // The additional foes of the mission do as much damage together as the first one does.
    const s32 divisor = foe == SERVER_FOE ? 1 : s32(std::size(MISSION_FOES));
    DamagePlayer(link, foe, std::max((damageWithoutArmor - s32(armor)) / divisor, 1));
}

// Sends a foe to the destination. While SERVER_EFFECT_WALK_DAMAGE is active, walking damages the foe. Returns how many
// milliseconds the walk takes.
u32 WalkFoe(ServerLink& link, u32 foe, Vec2 destination) {
    const bool isWalking = destination != link.visit.places[foe];
    const u32 walkMs = ServerWalkAgent(link, foe, destination);
    const u32 damage = isWalking ? ServerGetEffect(link, SERVER_EFFECT_WALK_DAMAGE) : 0;
    if (damage)
        ServerDamageFoe(link, foe, s32(damage));
    return walkMs;
}

// Makes the foe attack the player, or walk to them. Repeats itself until the foe is dead or gives up.
void FightPlayer(ServerLink& link, u32 foe) {
    constexpr u32 intervalMs = 2000;
    ServerVisit& visit = link.visit;
    if (!ServerIsLivingFoe(visit, foe))
        return EndFight(link, foe);
    if (!ServerCanFight(visit)) {                       // the player is dead or too far away
        WalkFoe(link, foe, visit.foes[foe].home);
        return EndFight(link, foe);
    }

    u32 nextMs = intervalMs;
    const f32 distance = Vec2Length(ServerGetPlayerPosition(visit) - visit.places[foe]);
    if (distance > ATTACK_DISTANCE) {
        const u32 walkMs = WalkFoe(link, foe, FindAttackPosition(link, foe));
        nextMs = std::max(nextMs, walkMs);
    } else if (!ServerIsWalking(visit, foe)) {          // it may still be on its way back from the previous fight
        link.Send(MSG_PROPERTY_WITH_TARGET, PROPERTY_ATTACK, foe, PLAYER_AGENT, 0);
        link.Schedule(ATTACK_MS / 2, [&link, foe] { HitPlayer(link, foe); });
    }
    link.Schedule(nextMs, [&link, foe] { FightPlayer(link, foe); });
}

// Completes an attack. It is cancelled if the foe has died in the meantime.
void HitFoe(ServerLink& link, u32 agent, u32 foe) {
    const bool isAlive = ServerIsLivingFoe(link.visit, foe);
    link.Send(MSG_PROPERTY, isAlive ? PROPERTY_HIT : PROPERTY_CANCEL_ATTACK, agent, 0);
    if (isAlive)
        ServerDamageFoe(link, foe, ServerRollDamage(link, agent), agent);
}

}  // namespace

static void AddFoe(ServerLink& link, u32 foe, Vec2 home) {
    constexpr u32 flags = 0;
    ServerAddCharacter(link, {foe, FOE_NAME, CHARACTER_SPIRIT_FILE, home, flags, SERVER_FOE_GROUP, FOE_LEVEL});
    link.Send(MSG_AGENT_FLAGS, foe, SERVER_NO_OBSTACLE);        // spirits don't block the way
    link.visit.foes[foe] = {home};
}

void ServerFightOnMapEntered(ServerLink& link) {
    if (link.visit.IsOutpost())
        return;
    AddFoe(link, SERVER_FOE, FOE_HOME);
    if (link.visit.isMission)
        for (const auto& [foe, home] : MISSION_FOES)
            AddFoe(link, foe, home);
    // The other appearance of the foes, which ServerDamageFoe uses later
    link.Send(MSG_CHARACTER_DEFINITION, DAMAGED_DEFINITION, CHARACTER_SPIRIT_FILE, 0, DAMAGED_SIZE, 0, 0, 0, FOE_LEVEL,
              ServerEncoded(FOE_NAME).c_str());
}

bool ServerIsLivingFoe(const ServerVisit& visit, u32 agent) {
    const auto foe = visit.foes.find(agent);
    return foe != visit.foes.end() && foe->second.health > 0;
}

u32 ServerFindFoe(const ServerVisit& visit, u32 preferred) {
    if (ServerIsLivingFoe(visit, preferred))
        return preferred;
    for (const auto& [agent, foe] : visit.foes)
        if (foe.isFighting && foe.health > 0)
            return agent;
    return 0;
}

bool ServerCanFight(const ServerVisit& visit) {
    return visit.health > 0 && Vec2Length(ServerGetPlayerPosition(visit) - FOE_HOME) <= MAX_DISTANCE_FROM_HOME;
}

// Takes the next step of the order to attack: the character walks to the foe, waits or strikes.
static void FightFoe(ServerLink& link, u32 foe) {
    constexpr u32 waitMs = 50;
    ServerVisit& visit = link.visit;
    if (!ServerIsLivingFoe(visit, foe))
        return ServerEndOrder(link);
    const auto fightOn = [&link, foe] { FightFoe(link, foe); };
    // If the foe can't be reached, the walk ends at a wall. Wait before the next one, which can end immediately.
    if (Vec2Length(visit.places[foe] - ServerGetPlayerPosition(visit)) > ATTACK_DISTANCE)
        return ServerWalkUpTo(link, foe, [=, &link] { ServerContinueOrder(link, waitMs, fightOn); });
    ServerHaltPlayer(link);
    if (ServerIsWalking(visit, foe) || ServerNow() < visit.attackEndTime)
        return ServerContinueOrder(link, waitMs, fightOn);

    visit.attackEndTime = ServerNow() + std::chrono::milliseconds(ATTACK_MS);
    if (const auto skill = std::exchange(visit.attackSkill, {})) {
        ServerUseSkill(link, {skill->skill, skill->copy, foe});
        if (ServerIsActing(visit))                      // otherwise, the character has too little energy for it
            return;
    }
    visit.isAttacking = true;
    link.Send(MSG_PROPERTY_WITH_TARGET, PROPERTY_ATTACK, PLAYER_AGENT, foe, 0);
    ServerContinueOrder(link, ATTACK_MS / 2, [&link, foe] {
        link.visit.isAttacking = false;
        HitFoe(link, PLAYER_AGENT, foe);
        ServerOnActionDone(link);
    });
}

void ServerAttackFoe(ServerLink& link, u32 foe) {
    ServerGiveOrder(link, [&link, foe] { FightFoe(link, foe); });
}

void ServerCancelAttack(ServerLink& link) {
    if (!std::exchange(link.visit.isAttacking, false))
        return;
    link.visit.attackEndTime = {};
    link.Send(MSG_PROPERTY, PROPERTY_CANCEL_ATTACK, PLAYER_AGENT, 0);
}

void ServerGiveSword(ServerLink& link, u32 agent) {
    link.Send(MSG_AGENT_FLAGS, agent, SERVER_GIVES_WAY);
    link.Send(MSG_EQUIPMENT_PIECE, agent, EQUIP_MAIN_HAND, ServerClerk(link).SendNewItem(ServerGetSword()));
}

void ServerAttackFoeOnce(ServerLink& link, u32 agent, u32 foe) {
    link.Send(MSG_PROPERTY_WITH_TARGET, PROPERTY_ATTACK, agent, foe, 0);
    link.Schedule(ATTACK_MS / 2, [&link, agent, foe] {
        if (link.visit.places.contains(agent))
            HitFoe(link, agent, foe);
    });
}

void ServerHealPlayer(ServerLink& link, s32 points) {
    s32& health = link.visit.health;
    points = std::min(points, SERVER_HEALTH - health);
    if (health <= 0 || !points)
        return;
    health += points;
    link.Send(MSG_FLOAT_PROPERTY_WITH_CAUSE, PROPERTY_HEALTH_CHANGE, PLAYER_AGENT, PLAYER_AGENT,
              f32(points) / SERVER_HEALTH);
}

// Returns the weapon that the player or a companion holds, or nothing.
static std::optional<ServerItem> GetWeapon(ServerLink& link, u32 agent) {
    if (agent != PLAYER_AGENT && agent != SERVER_HERO)
        return ServerGetSword();                        // all other companions have the same one
    ServerClerk clerk(link);
    const u32 bag = agent == PLAYER_AGENT ? SERVER_WORN : SERVER_HERO_WORN;
    const ServerItem* weapon = clerk.Find(clerk.FindItemAt(bag, EQUIP_MAIN_HAND));
    if (!weapon)
        return {};
    return *weapon;
}

struct WeaponDamage {
    u32  min = 6, max = 10, bonus = 0;                  // these are the values without a weapon
    bool meetsRequirement = true;                       // the agent's rank is high enough for the weapon
};

// Returns the damage from the modifiers of the agent's weapon.
static WeaponDamage GetWeaponDamage(ServerLink& link, u32 agent) {
    WeaponDamage damage;
    const std::optional<ServerItem> weapon = GetWeapon(link, agent);
    if (!weapon)
        return damage;
    for (u32 modifier : ServerGetModifiers(*weapon)) {
        const auto [id, first, second] = ItemClient::ModifierWord(modifier);
        if (id == SERVER_DAMAGE) {
            damage.min = first;
            damage.max = second;
        } else if (id == SERVER_BONUS_DAMAGE) {
            damage.bonus += first;
        } else if (id == ItemClient::MODIFIER_REQUIREMENT) {
            const u32 attribute = first, requiredRank = second;
            damage.meetsRequirement = ServerGetRank(link, agent, attribute) >= requiredRank;
        }
    }
    return damage;
}

// An agent whose rank is below the weapon's requirement does half the damage.
s32 ServerRollDamage(ServerLink& link, u32 agent) {
    const WeaponDamage weapon = GetWeaponDamage(link, agent);
    const u32 usualDamage = std::uniform_int_distribution(weapon.min, weapon.max)(link.dice) + weapon.bonus;
    const u32 extraPercent = ServerGetEffect(link, SERVER_EFFECT_DAMAGE);
    const u32 damage = usualDamage + usualDamage * extraPercent / 100;
    return s32(weapon.meetsRequirement ? damage : damage / 2);
}

// Makes all foes that aren't fighting yet attack the player after a moment.
static void AlertFoes(ServerLink& link) {
    constexpr u32 reactionMs = 700;
    for (auto& [agent, state] : link.visit.foes) {
        if (state.isFighting)
            continue;
        state.isFighting = true;
        link.Schedule(reactionMs, [&link, agent] { FightPlayer(link, agent); });
    }
}

// Gives the player the rewards for a foe that has just died, and revives it after a while.
static void OnFoeKilled(ServerLink& link, u32 foe) {
    constexpr u32 missionReviveMs = 60'000;             // long enough to kill all foes
    ServerVisit& visit = link.visit;
    ServerStopAgent(link, foe);
    link.Send(MSG_AGENT_STATE_AFTER_ACTIONS, foe, COMBAT_DEAD);
    ServerGainExperience(link, FOE_EXPERIENCE);
    ServerDropLoot(link, visit.places[foe]);
    ServerQuestOnFoeKilled(link);
    ServerMissionOnFoeKilled(link);
    if (visit.hero.target == foe) {
        visit.hero.target = 0;
        link.Send(MSG_HERO_TARGET, SERVER_HERO, 0);
    }
    link.Schedule(visit.isMission ? missionReviveMs : REVIVE_MS, [&link, foe] { ReviveFoe(link, foe); });
}

// Takes health from a foe, which makes all foes attack the player. `skill` is 0 for an ordinary attack. A foe that has
// lost half its health changes its appearance.
void ServerDamageFoe(ServerLink& link, u32 foe, s32 points, u32 attacker, u32 skill) {
    if (!ServerIsLivingFoe(link.visit, foe))
        return;
    if (skill)
        link.Send(MSG_PROPERTY, PROPERTY_PREPARED_VALUE, foe, skill);
    const f32 healthChange = -f32(points) / SERVER_NPC_HEALTH;
    link.Send(MSG_FLOAT_PROPERTY_WITH_CAUSE, PROPERTY_DAMAGE, foe, attacker, healthChange);
    AlertFoes(link);

    s32& health = link.visit.foes[foe].health;
    const bool wasDamaged = health <= DAMAGED_HEALTH;
    health -= points;
    if (health <= 0)
        return OnFoeKilled(link, foe);
    if (!wasDamaged && health <= DAMAGED_HEALTH)
        link.Send(MSG_SHOWN_DEFINITION, foe, DAMAGED_DEFINITION);
}
