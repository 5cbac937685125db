#pragma once
#include "Base/rtl/Types.h"

#include <array>
#include <map>
#include <set>
#include <vector>

class ServerLink;

// The practice character's skills, attributes and titles, and the town's tutor.

constexpr u32 SERVER_TUTOR = 20;                            // an agent

constexpr char16_t SERVER_HEROS[] = u"'s hero";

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
    std::array<u32, 2> missionGoals = {};                 // bits of those reached, in normal and in hard mode
    std::vector<u8> preferences;                          // what the client keeps with the character
};

// Skills that do something for a while, other than their harm
enum ServerLasting : u32 {
    SERVER_RUNS_FASTER = 3201, SERVER_GLOWS = 3202, SERVER_SPARKS = 3203, SERVER_STRIKES_HARDER = 3204, SERVER_IS_SPARED = 3205,
    SERVER_BLOCKS = 3212, SERVER_WINS_ENERGY = 3215, SERVER_HARMS_WALKER = 3216,
};
// On the player: how much, in the unit of the skill's text; 0: none.
u32  ServerGetEffect(const ServerLink& link, ServerLasting skill);
void ServerGainEnergy(ServerLink& link, u32 points);
u32  ServerGetRank(ServerLink& link, u32 agent, u32 attribute);         // only the player and the hero have any
void ServerRestoreEnergy(ServerLink& link);
void ServerFitEnergy(ServerLink& link);                     // to what the player wears
void ServerTutorOffers(ServerLink& link);
void ServerGainExperience(ServerLink& link, u32 amount);
void ServerGainSkillPoint(ServerLink& link);
bool ServerLearnSkill(ServerLink& link, u32 skill);         // false: it knows it
void ServerSkillEnter(ServerLink& link, u32 profession, u32 level);
void ServerSkillEnterHero(ServerLink& link, u32 agent, u32 profession);
bool ServerSkillAnswer(ServerLink& link, const u32* record);        // false: it is about something else
