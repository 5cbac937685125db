#pragma once
#include "Base/rtl/MapPoint.h"

// The player's companions: heroes, which the player owns and can add to the party, and pets.

constexpr u32 HERO_PIECES = 5;
enum HeroMode : u32 { HERO_FIGHT, HERO_GUARD, HERO_AVOID, HERO_MODES };

struct ActiveHero {                                         // a hero in the party
    u32 hero;
    u32 agent;
    u32 inventory;
    u32 mode;                                               // as last sent by the server, like the next two
    MapPoint flag;
    u32 target;
};
struct HeroData {
    u32 hero;
    u32 agent;                                              // 0: not in the party
    u32 level;
    u32 primary, secondary;
    u32 appearance[2];
    u32 option;
    bool isDisabled;
    // These are only set if the hero is a copy of the player's character.
    u32 custom;                                             // packed appearance; 0: the hero isn't a copy
    u32 pieces[HERO_PIECES];                                // item model in the low half, dye material in the high half
    u32 colors[HERO_PIECES];
    char16_t name[20];
};
struct PetData {
    u32 agent;
    u32 owner;
    const char16_t* name;
    u32 composites;
    u32 compositeName;
    u32 mode;
    u32 target;
    u32 freeMode;                                           // the last mode without a target
};

const ActiveHero* CharCliNextHero(u32& cursor);             // null after the last
const ActiveHero* CharCliFindHeroByAgent(u32 agent);        // or null
// The player's orders for a hero, including those that the server hasn't confirmed yet.
MapPoint CharCliGetHeroFlag(u32 agent);                     // an unset point if there is none
u32  CharCliGetHeroMode(u32 agent);                         // HERO_MODES if the hero isn't in the party
u32  CharCliGetHeroTarget(u32 agent);                       // the agent to attack; 0: any
u32  CharCliGetHeroCount();
const HeroData* CharCliNextHeroData(u32& cursor);
const HeroData* CharCliFindHeroData(u32 hero);              // or null
u32  CharCliGetHeroDataCount();
bool CharCliIsHeroDisabled(u32 hero);
bool CharCliNextPet(u32& cursor, PetData& pet);
bool CharCliFindPet(u32 agent, PetData& pet);
