#pragma once
#include "Base/rtl/Types.h"

#include <span>

// Languages, which are numbered as in Text.h, and the regions of the servers, which logins and the installer call
// territories. China has two regions, with separate accounts.
constexpr u32 LANG_COUNT = 11;
constexpr s32 REGION_INTERNATIONAL = -2, REGION_AMERICA = 0, REGION_KOREA = 1, REGION_EUROPE = 2, REGION_TAIWAN = 3,
              REGION_JAPAN = 4, REGION_CHINA_ONE = 5, REGION_CHINA_TWO = 6, REGION_COUNT = 7;
constexpr bool RegionIsChina(s32 region) { return region == REGION_CHINA_ONE || region == REGION_CHINA_TWO; }

bool LangIsValid(s32 language);                   // whether the game has voices in this language
s32 LangGetValid(s32 language);                   // `language` if valid, otherwise the user's or English
const char16_t* LangGetName(u32 language);        // encoded string, in Latin letters; no text for unknown languages
const char16_t* LangGetNameToChoose(u32 language);        // also in its own script, for players who read no other
const char16_t* LangGetAbbrev(u32 language);

// Only Europe has districts in several languages. All other districts are English.
u32  LangGetDistrictLanguage(s32 region, u32 language);
std::span<const u32> DistrictRegionLanguages(s32 region);
bool DistrictRegionAllowed(s32 loginRegion, s32 region);        // for players who have logged in to `loginRegion`
u32  LangGetDistrictKind(u32 map);                // the type of district to request from the auth server
