#pragma once
#include "Practice/ServerAgents.h"

#include <array>
#include <map>
#include <set>
#include <vector>

class ServerLink;

// The character's skills, attributes and titles, and the tutor in town.

constexpr u32 SERVER_TUTOR = 20;                            // an agent

// The build of a character's hero is stored under the character's name followed by this.
constexpr char16_t SERVER_HERO_SUFFIX[] = u"'s hero";

// Skills, attributes and progress of a character or a hero.
struct ServerBuild {
    u32 primary = 0, secondary = 0;
    std::array<u32, 8> bar = {};
    std::map<u32, u32> ranks;
    std::set<u32> learnt, unlocked;
    u32 skillPoints = 3, earnedSkillPoints = 3, rewardPoints = 4000;    // `skillPoints` are those not spent yet
    u32 experience = 0;
    bool hasHero = false;                                 // the hero is in the party
    u32 titleTrack = 0;                                   // of the displayed title
    std::array<u32, 2> missionObjectives = {};            // bits of those completed, in normal and in hard mode
    std::vector<u8> preferences;                          // the client's settings for this character
};

// Skills whose effects the server treats specially. Their amounts have the same units as in the skill descriptions.
enum ServerEffect : u32 {
    SERVER_EFFECT_RUN_SPEED = 3201, SERVER_EFFECT_HEALING = 3202, SERVER_EFFECT_LIGHTNING = 3203,
    SERVER_EFFECT_DAMAGE = 3204, SERVER_EFFECT_ARMOR = 3205, SERVER_EFFECT_BLOCK_CHANCE = 3212,
    SERVER_EFFECT_ENERGY_WHEN_HIT = 3215, SERVER_EFFECT_WALK_DAMAGE = 3216,     // the last one affects walking foes
};
// Returns the amount of an effect, or 0 if it isn't active.
u32  ServerGetEffect(const ServerLink& link, ServerEffect skill);
// Makes the player's character use a skill. Unless the skill is instant, it waits until the current attack or skill is
// completed. If the character can't use the skill, the client receives the reason.
void ServerUseSkill(ServerLink& link, const ServerVisit::SkillUse& use);
// Cancels the skill that the player is using, and the waiting one. A skill that has begun costs its energy, but needn't
// recharge.
void ServerCancelSkills(ServerLink& link);
void ServerCancelAttackSkill(ServerLink& link);             // cancels the one that should replace the next strike
void ServerGainEnergy(ServerLink& link, u32 points);
u32  ServerGetRank(ServerLink& link, u32 agent, u32 attribute);         // 0 for all but the player and the hero
void ServerRestoreEnergy(ServerLink& link);
void ServerUpdateMaxEnergy(ServerLink& link);               // after the player's equipment has changed
void ServerOpenTutor(ServerLink& link);                     // opens the tutor's window
void ServerGainExperience(ServerLink& link, u32 amount);
void ServerGainSkillPoint(ServerLink& link);
bool ServerLearnSkill(ServerLink& link, u32 skill);         // returns false if the character already has the skill
void ServerSkillOnMapEntered(ServerLink& link, u32 profession, u32 level);
void ServerSkillOnHeroJoined(ServerLink& link, u32 agent, u32 profession);
bool ServerSkillHandleMessage(ServerLink& link, const u32* record);     // returns false if it is for another module
