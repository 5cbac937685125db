#pragma once
#include "Base/rtl/Types.h"

// Professions, factions and the appearance of characters. Names are text ids.

constexpr u32 PROFESSION_COUNT = 11;                // including 0, which means no profession

u32 ConstCharGetProfessionName(u32 profession);
u32 ConstCharGetProfessionShortName(u32 profession);
u32 ConstCharGetProfessionDescription(u32 profession);
u32 ConstCharGetProfessionChapter(u32 profession);  // the campaign that introduced it
u32 ConstCharGetFactionName(u32 faction);           // 0 to 3
u32 ConstCharGetRewardName(u32 kind);               // 1 to 3

u32  ConstCharGetMercenaryHero(u32 slot);           // the hero in a mercenary slot, 0 to 7
bool ConstIsCannonKind(u32 group);                  // `group` is the four-character code of a model

// Options for hair and skin have two numbers: one within their campaign, and one across all campaigns. Packed
// appearances contain the second one. `campaign` is 0 to 2.
struct AppearanceOption { u32 campaign, option; };
// Returns how many options a campaign offers for a field. It offers none for a profession that it doesn't have.
u32 ConstCharGetAppearanceCount(u32 field, u32 campaign, u32 profession, u32 sex);

// Return the number across all campaigns.
u32 ConstCharGetHairStyle(u32 option, u32 campaign, u32 profession, u32 sex);
u32 ConstCharGetHairColor(u32 option, u32 campaign, u32 profession);
u32 ConstCharGetSkinColor(u32 option, u32 campaign, u32 profession);

// Return the campaign and the number within it.
AppearanceOption ConstCharMapHairStyle(u32 value, u32 profession, u32 sex);
AppearanceOption ConstCharMapHairColour(u32 value, u32 profession);
AppearanceOption ConstCharMapSkinColour(u32 value, u32 profession);

// Return the number of options of all campaigns.
u32 ConstCharGetHairStyleTotal(u32 profession, u32 sex);
u32 ConstCharGetHairColorTotal(u32 profession);
u32 ConstCharGetSkinColorTotal(u32 profession);
