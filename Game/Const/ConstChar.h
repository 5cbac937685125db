#pragma once
#include "Base/rtl/Types.h"

// Professions, factions and the possible looks of characters. Names are text ids.

constexpr u32 PROFESSION_COUNT = 11;                // 0: none

u32 ConstCharGetProfessionName(u32 profession);
u32 ConstCharGetProfessionShortName(u32 profession);
u32 ConstCharGetProfessionDescription(u32 profession);
u32 ConstCharGetProfessionChapter(u32 profession);  // the campaign that introduced it
u32 ConstCharGetFactionName(u32 faction);           // 0 to 3
u32 ConstCharGetRewardName(u32 kind);               // 1 to 3

u32  ConstCharGetMercenaryHero(u32 slot);           // 0 to 7
bool ConstIsCannonKind(u32 group);

// A field of the appearance word numbers the options of all campaigns. Each campaign (0 to 2) offers some of them,
// which have numbers of their own, starting at 0.
struct AppearanceOption { u32 campaign, option; };
u32 ConstCharGetAppearanceCount(u32 field, u32 campaign, u32 profession, u32 sex);
u32 ConstCharGetHairStyle(u32 option, u32 campaign, u32 profession, u32 sex);
u32 ConstCharGetHairColor(u32 option, u32 campaign, u32 profession);
u32 ConstCharGetSkinColor(u32 option, u32 campaign, u32 profession);
AppearanceOption ConstCharMapHairStyle(u32 value, u32 profession, u32 sex);
AppearanceOption ConstCharMapHairColour(u32 value, u32 profession);
AppearanceOption ConstCharMapSkinColour(u32 value, u32 profession);
u32 ConstCharGetHairStyleTotal(u32 profession, u32 sex);
u32 ConstCharGetHairColorTotal(u32 profession);
u32 ConstCharGetSkinColorTotal(u32 profession);
