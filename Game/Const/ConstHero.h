#pragma once
#include "Engine/Text/Text.h"

constexpr u32 HERO_COUNT = 38;                      // numbered from 1; 28 to 35 are copies of a player's characters
struct HeroRecord {
    u32 cost = 0;                                   // in reward points
    u32 file = 0;
    u32 name = TextIdNone;
    u32 subtitle = TextIdNone;
    u32 description = TextIdNone;
};
const HeroRecord& ConstHeroGet(u32 hero);
