#pragma once
#include "Base/rtl/Types.h"

#include <span>

// Languages, with the numbers of Text.h, and regions of the servers, which logins and the installer call territories.
// China has two, with separate accounts.
constexpr u32 LANG_COUNT = 11;
constexpr s32 REGION_INTERNATIONAL = -2, REGION_AMERICA = 0, REGION_KOREA = 1, REGION_EUROPE = 2, REGION_TAIWAN = 3,
              REGION_JAPAN = 4, REGION_CHINA_ONE = 5, REGION_CHINA_TWO = 6, REGION_COUNT = 7;
constexpr bool RegionIsChina(s32 region) { return region == REGION_CHINA_ONE || region == REGION_CHINA_TWO; }

bool LangIsValid(s32 language);                   // whether it has voices
s32 LangGetValid(s32 language);                   // the language itself, else the user's, else English
const char16_t* LangGetName(u32 language);        // coded, in Latin letters; no text for unknown languages
const char16_t* LangGetNameToChoose(u32 language);        // in its own script, for players who read no other
const char16_t* LangGetAbbrev(u32 language);

// Only Europe has districts for several languages. All others are English.
u32  LangGetDistrictLanguage(s32 region, u32 language);
std::span<const u32> DistrictRegionLanguages(s32 region);
bool DistrictRegionAllowed(s32 loginRegion, s32 region);        // for players who have logged in to loginRegion
u32  LangGetDistrictKind(u32 map);                // how to request an instance of the map from the auth server
