#pragma once
#include "Base/rtl/Types.h"

#include <array>
#include <map>
#include <set>
#include <vector>

class ServerLink;

// The practice character's skills, attributes and titles, and the town's tutor.

constexpr u32 SERVER_TUTOR = 20;                            // an agent

constexpr char16_t SERVER_HERO_SUFFIX[] = u"'s hero";

// Of one character; or of its hero, by its name with this behind
struct ServerBuild {
    u32 primary = 0, secondary = 0;
    std::array<u32, 8> bar = {};
    std::map<u32, u32> ranks;
    std::set<u32> learnt, unlocked;
    u32 skillPoints = 3, earnedSkillPoints = 3, rewardPoints = 4000;    // the first are those not spent yet
    u32 experience = 0;
    bool hasHero = false;                                 // along
    u32 titleTrack = 0;                                   // that it wears
    std::array<u32, 2> missionObjectives = {};            // bits of those reached, in normal and in hard mode
    std::vector<u8> preferences;                          // what the client keeps with the character
};

// Skills that do something for a while, other than their harm
enum ServerEffect : u32 {
    SERVER_EFFECT_RUN_SPEED = 3201, SERVER_EFFECT_HEALING = 3202, SERVER_EFFECT_LIGHTNING = 3203, SERVER_EFFECT_DAMAGE = 3204, SERVER_EFFECT_ARMOR = 3205,
    SERVER_EFFECT_BLOCK_CHANCE = 3212, SERVER_EFFECT_ENERGY_WHEN_HIT = 3215, SERVER_EFFECT_WALK_DAMAGE = 3216,
};
// On the player: how much, in the unit of the skill's text; 0: none.
u32  ServerGetEffect(const ServerLink& link, ServerEffect skill);
void ServerGainEnergy(ServerLink& link, u32 points);
u32  ServerGetRank(ServerLink& link, u32 agent, u32 attribute);         // only the player and the hero have any
void ServerRestoreEnergy(ServerLink& link);
void ServerUpdateMaxEnergy(ServerLink& link);               // to what the player wears
void ServerTutorOffers(ServerLink& link);
void ServerGainExperience(ServerLink& link, u32 amount);
void ServerGainSkillPoint(ServerLink& link);
bool ServerLearnSkill(ServerLink& link, u32 skill);                // false: it knows it
void ServerSkillOnMapEntered(ServerLink& link, u32 profession, u32 level);
void ServerSkillOnHeroJoined(ServerLink& link, u32 agent, u32 profession);
bool ServerSkillHandleMessage(ServerLink& link, const u32* record);    // false: it is about something else
