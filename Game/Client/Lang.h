#pragma once
#include "Base/rtl/Types.h"

#include <span>

// The languages, by their numbers in Text.h, and the regions of the servers, which logins and the installer call
// territories. China has two, with accounts of their own.
constexpr u32 LANG_COUNT = 11;
constexpr s32 REGION_INTERNATIONAL = -2, REGION_AMERICA = 0, REGION_KOREA = 1, REGION_EUROPE = 2, REGION_TAIWAN = 3,
              REGION_JAPAN = 4, REGION_CHINA_ONE = 5, REGION_CHINA_TWO = 6, REGION_COUNT = 7;
constexpr bool RegionIsChina(s32 region) { return region == REGION_CHINA_ONE || region == REGION_CHINA_TWO; }

bool LangIsValid(s32 language);                   // for the spoken texts
s32 LangGetValid(s32 language);                   // itself, else the user's own, else English
const char16_t* LangGetName(u32 language);        // coded, without East Asian letters; no text for an unknown one
const char16_t* LangGetNameToChoose(u32 language);        // with its own letters, for those who read no others
const char16_t* LangGetAbbrev(u32 language);

// Only Europe has districts for several languages; all others are English.
u32  LangGetDistrictLanguage(s32 region, u32 language);
std::span<const u32> DistrictRegionLanguages(s32 region);
bool DistrictRegionAllowed(s32 loginRegion, s32 region);        // for a player who has logged in there
u32  LangGetDistrictKind(u32 map);                // how the auth server is asked for an instance of it
