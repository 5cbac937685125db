/*
 * Holds fixed rules for languages, server regions and district kinds, with no state that changes.
 * Language numbers index one table of names, whose texts are returned as encoded strings for the
 * windows. District functions narrow a region to the languages and logins it accepts, falling back
 * to English.
 */
#include "Game/Client/Lang.h"
#include "Base/Platform/OsLocale.h"
#include "Engine/Text/Text.h"
#include "Game/Const/ConstMission.h"

#include <algorithm>

// The cast turns negative numbers into huge ones, so they fail both tests.
bool LangIsValid(s32 language) { return u32(language) <= TextSpanish || u32(language) == TextChineseSimplified; }

s32 LangGetValid(s32 language) {
    for (s32 choice : {language, s32(OsGetUserLanguage())})
        if (LangIsValid(choice))
            return choice;
    return TextEnglish;
}

// Some fonts have no East Asian characters, or only have them in one size. Therefore, each East Asian language has an
// English name, and a separate one in its own script.
static constexpr struct {
    // An empty ownScriptName means that the first name is enough. The rows must stay in the order
    // of the language numbers.
    const char16_t *name, *abbreviation, *ownScriptName = u"";
} NAMES[LANG_COUNT] = {
    {u"English", u"EN"},
    {u"Korean", u"KO", u"한국어"},
    {u"Français", u"FR"},
    {u"Deutsch", u"DE"},
    {u"Italiano", u"IT"},
    {u"Español", u"ES"},
    {u"Chinese", u"ZH", u"繁體中文"},
    {u"Chinese", u"ZH", u"简体中文"},
    {u"Japanese", u"JA", u"日本語"},
    {u"Polski", u"PL"},
    {u"Русский", u"RU"},
};
const char16_t* LangGetName(u32 language) {
    return language < LANG_COUNT ? TextEncodePlain(NAMES[language].name) : TextEncodeId(TextIdNone);
}
const char16_t* LangGetNameToChoose(u32 language) {
    enum : u32 { SIMPLIFIED = 2573, BOTH_NAMES = 71289 };
    const char16_t* name = LangGetName(language);
    // Both Chinese rows have the same English name, so only this wrapping tells them apart in
    // Latin letters.
    if (language == TextChineseSimplified)
        name = TextEncodeIdArgs(SIMPLIFIED, {{TextEncoded1, name}});
    const char16_t* ownScriptName = NAMES[language].ownScriptName;
    return *ownScriptName ? TextEncodeIdArgs(BOTH_NAMES, {{TextEncoded1, name}, {TextStr2, ownScriptName}}) : name;
}
const char16_t* LangGetAbbrev(u32 language) {
    return language < LANG_COUNT ? TextEncodePlain(NAMES[language].abbreviation) : TextEncodeId(TextIdNone);
}

std::span<const u32> DistrictRegionLanguages(s32 region) {
    static constexpr u32 european[] = {TextEnglish, TextFrench, TextGerman, TextItalian,
                                       TextSpanish, TextPolish, TextRussian};
    // English must stay first, because every region but Europe gets only the first element.
    return std::span(european).first(region == REGION_EUROPE ? std::size(european) : 1);
}

u32 LangGetDistrictLanguage(s32 region, u32 language) {
    return std::ranges::count(DistrictRegionLanguages(region), language) ? language : u32(TextEnglish);
}

bool DistrictRegionAllowed(s32 loginRegion, s32 region) {
    if (loginRegion < 0 || loginRegion >= REGION_COUNT)
        return false;
    if (RegionIsChina(loginRegion))               // players in China only share districts with players of their region
        return region == loginRegion;
    // A login to region 2 may use -2 and 0 to 4, but not -1, 5 or 6.
    return region == REGION_INTERNATIONAL || (region >= 0 && region < REGION_COUNT && !RegionIsChina(region));
}

u32 LangGetDistrictKind(u32 map) {
    constexpr u32 unknownKind = 17;
    // Larger kinds are capped, so they share 17 with unknown maps.
    return map < MAP_COUNT ? std::min(ConstMissionGet(map).kind, unknownKind) : unknownKind;
}
