/*
 * Links the indexes that the program uses for preferences to the ids and stores under which
 * records keep them. A row's position is its index, so code that has an index reads the row
 * directly, while the record reader only has an id and searches with PrFindFlag, PrFindInt or
 * PrFindWindow. Numbers pass through PrIntToExternal on their way into a record and through
 * PrIntFromExternal on their way back. The tables are constant; the current values are in PrState.
 * Ids are part of saved records: if one were given to another preference, old records would set
 * the wrong one.
 */
#include "Base/Platform/PrDef.h"

#include "Base/Platform/OsLocale.h"
#include "Game/Client/Lang.h"

#include <algorithm>

using enum PrStore;

namespace {

// These functions limit the values of PR_INTS.

s32 Unlimited(s32 value) { return value; }

// Replaces a value outside the range with the lower bound. Negative numbers are treated as very large ones.
template <u32 LOW, u32 HIGH = 0xFFFFFFFF>
s32 Within(s32 value) {
    // A value that is too large also becomes LOW, not HIGH: Within<50, 100> turns 120 into 50.
    // With LOW = 0, the cast makes one comparison enough for negative numbers: -1 becomes
    // 4294967295, which is above 100, so Within<0, 100> returns 0.
    return u32(value) < LOW || u32(value) > HIGH ? s32(LOW) : value;
}

// Inclusive. LANGUAGE_TEXT_IDS lies above it, so TextLanguage has to let that value through
// separately.
constexpr s32 LANGUAGE_LAST = 10;
constexpr s32 LANGUAGE_CHINESE_SIMPLIFIED = 7;    // the game has no strings in this language
constexpr s32 LANGUAGE_TEXT_IDS = 17;             // shows the numbers of the strings

s32 TextLanguage(s32 value) {
    if (value != LANGUAGE_TEXT_IDS && (value < 0 || value > LANGUAGE_LAST))
        value = s32(OsGetUserLanguage());
    // Tested last, so that it covers the system's language as well as the stored one: both 7 and
    // an invalid 12 on a system that reports 7 end as 0.
    return value == LANGUAGE_CHINESE_SIMPLIFIED ? 0 : value;
}

// Unlike TextLanguage, this leaves the decision to Lang. The system's language may not be valid
// for audio either, so it goes through LangGetValid first.
s32 AudioLanguage(s32 value) { return LangIsValid(value) ? value : LangGetValid(s32(OsGetUserLanguage())); }

// Each pair is {internal, external}. The external numbers are in saved records and must keep their
// meaning. The first pair also decides what an unknown external number becomes, so the order
// matters: a 9 read with SORT_MAP gives 1, and with RARITY_MAP 2.
constexpr PrValuePair SORT_MAP[] = {{1, 0}, {0, 1}};
constexpr PrValuePair RARITY_MAP[] = {{2, 2}, {0, 0}, {1, 1}};
// Internal 3 is stored as 7, which moves the later ones down by one: 4 to 7 are stored as 3 to 6.
constexpr PrValuePair METHOD_MAP[] = {{0, 0}, {1, 1}, {2, 2}, {3, 7}, {4, 3}, {5, 4}, {6, 5}, {7, 6}};
constexpr PrValuePair VIEW_MAP[] = {{2, 2}, {0, 0}, {1, 1}};

// The allowed values of PR_ENUMS. The first of each list replaces an unknown value, so it is 0
// here but -1 for SCALES.
constexpr s32 UP_TO_2[] = {0, 1, 2};
constexpr s32 UP_TO_3[] = {0, 1, 2, 3};
constexpr s32 UP_TO_4[] = {0, 1, 2, 3, 4};
constexpr s32 SCALES[] = {-1, 0, 1, 2};

// Returns true if no two ids are equal. Otherwise the records would lose one of the preferences.
template <typename Get>
constexpr bool AreUnique(u32 count, Get getId) {
    // Compares each pair once. The static_asserts run this during compilation, so the quadratic
    // search costs nothing at run time.
    for (u32 i = 0; i < count; ++i)
        for (u32 j = 0; j < i; ++j)
            if (getId(i) == getId(j))
                return false;
    return true;
}

// Indexed by window; the value is the window's bit in the mask of a record's 'w' section. Window 0
// has id 49, for example, and window 6 has id 0. Ids 2 and 41 belong to no window: if a record
// contains them, their placements are read and dropped.
constexpr u8 WINDOW_IDS[] = {
    49, 50, 55, 44, 3, 58, 0, 77, 78, 7, 82, 5, 48, 56, 76, 54, 53, 57, 59, 10, 6, 60, 4, 45, 61, 29, 62, 11, 13,
    12, 8, 63, 9, 1, 14, 15, 28, 18, 19, 20, 90, 21, 22, 23, 47, 24, 25, 80, 26, 27, 68, 69, 70, 31, 17, 39, 81, 32,
    33, 93, 89, 34, 42, 35, 46, 36, 91, 51, 65, 66, 85, 30, 16, 84, 86, 87, 88, 79, 37, 64, 38, 92, 52, 83, 71, 72,
    73, 74, 75, 40, 67, 43, 94, 95, 96, 97, 98, 99, 100, 101, 102,
};
static_assert(std::size(WINDOW_IDS) == PrWindowCount, "each window has a row");
static_assert(AreUnique(PrWindowCount, [](u32 i) { return WINDOW_IDS[i]; }), "two windows have the same id");
// Depends on the order of the rows: window 49 is the last one shown. Inserting a row before it
// would change the default of another window, and would also shift the window numbers used in
// PrDef.h and PrRecord.cpp.
constexpr u32 SHOWN_WINDOW_COUNT = 50;    // the first windows are shown by default, the others are hidden

template <typename Get>
s32 FindIndex(u32 count, Get get, u32 id, PrStore store) {
    // The store must match too, so a record can't change a preference that belongs elsewhere. Id
    // 36 is a flag of the character, for example: a search for it in Account returns -1, and the
    // reader skips it.
    for (u32 i = 0; i < count; ++i)
        if (get(i).id == id && get(i).store == store)
            return s32(i);
    return -1;
}

}

// The columns are those of PrFlagDef. Ids don't follow the order of the rows, so a new flag can go
// anywhere as long as PrFlag gets it at the same place and its id is unused. The table is
// constexpr so that the static_asserts below can read it.
constexpr PrFlagDef PR_FLAGS[] = {
    {PrFlagTournamentActiveClosed, 72, Account, 0},
    {PrFlagTournamentAllClosed, 73, Account, 0},
    {PrFlagChatFilterHigh, 17, Account, 0},
    {PrFlagChatFilterOff, 16, Account, 0},
    {PrFlagChatHidesAlliance, 31, Account, 0},
    {PrFlagUnused5, 35, Account, 0},
    {PrFlagChatHidesEmotes, 18, Account, 0},
    {PrFlagChatHidesGuild, 19, Account, 0},
    {PrFlagChatHidesAll, 20, Account, 0},
    {PrFlagChatHidesTeam, 21, Account, 0},
    {PrFlagChatHidesTrade, 22, Account, 0},
    {PrFlagAttributesShown, 36, Character, 1},
    {PrFlagDeckEditView, 58, Character, 1},
    {PrFlagWeaponSet1Shown, 10, Character, 1},
    {PrFlagWeaponSet2Shown, 11, Character, 1},
    {PrFlagWeaponSet3Shown, 12, Character, 1},
    {PrFlagWeaponSet4Shown, 13, Character, 1},
    {PrFlagSkillNamesFloat, 48, Account, 0},
    {PrFlagKoreanRating, 76, Account, 1},
    {PrFlagLanguageAudioMatchText, 49, Machine, 1, u"LanguageAudioMatchText"},
    {PrFlagAutoHideUi, 40, Machine, 0, u"AutoHideUi"},
    {PrFlagClickActs, 9, Account, 1},
    {PrFlagInvertMouse, 5, Account, 0},
    {PrFlagClickWalks, 3, Account, 1},
    {PrFlagObserverCamera, 47, Account, 1},
    {PrFlagObserverHidesUi, 38, Account, 0},
    {PrFlagObserverNextMatch, 37, Account, 0},
    {PrFlagMatchGroup1Closed, 63, Account, 0},
    {PrFlagMatchGroup2Closed, 64, Account, 0},
    {PrFlagMatchGroup3Closed, 65, Account, 0},
    {PrFlagMatchGroup4Closed, 66, Account, 0},
    {PrFlagMatchGroup5Closed, 67, Account, 0},
    {PrFlagMatchGroup6Closed, 68, Account, 0},
    {PrFlagMatchGroup7Closed, 69, Account, 0},
    {PrFlagMatchGroup8Closed, 70, Account, 0},
    {PrFlagMatchGroup9Closed, 71, Account, 0},
    {PrFlagObserverParty, 30, Account, 0},
    {PrFlagOffersConciseSkillText, 79, Account, 0},
    {PrFlagPartySearch5Closed, 53, Account, 0},
    {PrFlagPartySearch1Closed, 54, Account, 0},
    {PrFlagPartySearch2Closed, 55, Account, 0},
    {PrFlagPartySearch3Closed, 56, Account, 0},
    {PrFlagPartySearch4Closed, 57, Account, 0},
    {PrFlagPartySearchAllLanguages, 52, Account, 0},
    {PrFlagPostProcess, 1, Machine, 0, u"PostProcess"},
    {PrFlagEmailAddress, 15, Machine, 1, u"EmailAddress"},
    {PrFlagWindowed, 2, Machine, 0, u"Windowed"},
    {PrFlagFirstChat, 4, Account, 1},
    {PrFlagFirstItem, 6, Character, 1},
    {PrFlagLevelGained, 7, Character, 0},
    {PrFlagConciseSkillText, 77, Account, 1},
    {PrFlagNoEffectTips, 43, Account, 0},
    {PrFlagNoSkillBarTips, 42, Account, 0},
    {PrFlagSkillListByAttribute, 50, Account, 0},
    {PrFlagSoundEax, 34, Machine, 0, u"SoundEax"},
    {PrFlagSoundGlobalFocus, 39, Machine, 0, u"SoundGlobalFocus"},
    {PrFlagSoundHardware3d, 33, Machine, 0, u"SoundHardware3d"},
    {PrFlagAutoTargetFoes, 60, Account, 1},
    {PrFlagAutoTargetOthers, 75, Account, 1},
    {PrFlagNearNames, 14, Account, 1},
    {PrFlagNamesDontFade, 78, Account, 0},
    {PrFlagVendorListsBag1, 25, Account, 1},
    {PrFlagVendorListsBag2, 26, Account, 1},
    {PrFlagVendorListsBag3, 27, Account, 1},
    {PrFlagVendorListsBag4, 28, Account, 1},
    {PrFlagVerticalSync, 29, Machine, 1, u"VerticalSync"},
    {PrFlagDoubleTapWalks, 8, Account, 0},
    {PrFlagWarnOnUrlLaunchGeneric, 61, Machine, 1, u"WarnOnUrlLaunchGeneric"},
    {PrFlagWarnOnUrlLaunchWiki, 62, Machine, 1, u"WarnOnUrlLaunchWiki"},
    {PrFlagKeepOnEscape, 41, Account, 0},
    {PrFlagShowsMissionMap, 74, Account, 1},
    {PrFlagMarketplaceDelistWarning, 80, Machine, 1, u"MarketplaceDelistWarning"},
    {PrFlagMarketplaceOverdraftWarning, 81, Machine, 1, u"MarketplaceOverdraftWarning"},
    {PrFlagSealedC0, 82, Machine, 1, u"SealedC0"},
    {PrFlagSealedC1, 83, Machine, 1, u"SealedC1"},
    {PrFlagSealedC2, 84, Machine, 1, u"SealedC2"},
    {PrFlagSealedC3, 85, Machine, 1, u"SealedC3"},
    {PrFlagSealedC4, 86, Machine, 1, u"SealedC4"},
    {PrFlagSoundOptimizeStereo, 87, Machine, 0, u"SoundOptimizeStereo"},
    {PrFlagVendorListsBag5, 88, Account, 1},
    {PrFlagPortalAuth, 89, Machine, 0, u"PortalAuth"},
    {PrFlagDisablePortal, 90, Machine, 0, u"DisablePortal"},
    {PrFlagPlayerResolution, 91, Machine, 0, u"PlayerResolution"},
    {PrFlagWindowedFullscreen, 92, Machine, 0, u"WindowedFullscreen"},
    {PrFlagNoLod, 93, Machine, 0, u"NoLod"},
    {PrFlagIgnoreStrangers, 94, Account, 0},
    {PrFlagChatTimeStamps, 95, Account, 0},
    {PrFlagJoinBags, 96, Account, 0},
    {PrFlagShowRarity, 97, Account, 0},
    {PrFlagNamesOfOthers, 98, Account, 0},
    {PrFlagNamesOfTargets, 99, Account, 0},
};
static_assert(std::size(PR_FLAGS) == PrFlagCount, "each flag has a row");
// The size alone wouldn't reveal two swapped rows. WriteFlags pairs PR_FLAGS[i] with flags[i] of
// the state, so a swap would save each of the two values under the other's id.
static_assert([] {
    for (u32 i = 0; i < PrFlagCount; ++i)
        if (PR_FLAGS[i].flag != i)
            return false;
    return true;
}(), "the table has the order of PrFlag");
static_assert(AreUnique(PrFlagCount, [](u32 i) { return PR_FLAGS[i].id; }), "two flags have the same id");

// The rows must follow PrInt and have unique ids, but nothing checks this during compilation. A
// missing row would leave the last one zeroed, with a null clamp function. Rows with a map have
// Unlimited, because PrIntFromExternal doesn't call clamp for them.
const PrIntDef PR_INTS[PrIntCount] = {
    {27, Account, u"AutoTournPartySort", false, Unlimited, SORT_MAP},
    {16, Machine, u"ChatState", false, Unlimited},
    {14, Machine, u"ChatTab", false, Unlimited},
    {29, Account, u"DistrictLastVisitedLanguage", false, Unlimited},
    {30, Account, u"DistrictLastVisitedLanguage", false, Unlimited},
    {31, Account, u"DistrictLastVisitedNonInternationalLanguage", false, Unlimited},
    {32, Account, u"DistrictLastVisitedNonInternationalLanguage", false, Unlimited},
    {21, Machine, u"FloaterScale", true, Within<0, 100>},
    {15, Machine, u"FullscreenGamma", false, Within<0, 229'376>},
    {12, Machine, u"InventoryBag", true, Within<0, 5>},
    {0, Machine, u"Language", true, TextLanguage},
    {20, Machine, u"LanguageAudio", true, AudioLanguage},
    {13, Machine, u"LastDevice", true, Within<0, 65'535>},
    {1, Machine, u"Refresh", false, Unlimited},
    {2, Machine, u"ScreenSizeX", false, Within<640>},
    {3, Machine, u"ScreenSizeY", false, Within<480>},
    {24, Account, u"SkillListFilterRarity", false, Unlimited, RARITY_MAP},
    {25, Account, u"SkillListSortMethod", false, Unlimited, METHOD_MAP},
    {26, Account, u"SkillListViewMode", false, Unlimited, VIEW_MAP},
    {17, Machine, u"SoundQuality", true, Within<0, 4>},
    {23, Machine, u"StorageBagPage", false, Within<0, 14>},
    {22, Machine, u"Territory", false, Within<0, 6>},
    {4, Machine, u"TextureLod", false, Within<0, 2>},
    {28, Machine, u"TexFilterMode", false, Unlimited},
    {9, Machine, u"VolBackground", true, Within<0, 100>},
    {18, Machine, u"VolDialog", true, Within<0, 100>},
    {10, Machine, u"VolEffect", true, Within<0, 100>},
    {11, Machine, u"VolMusic", true, Within<0, 100>},
    {19, Machine, u"VolUi", true, Within<0, 100>},
    {33, Account, u"Vote", false, Unlimited},
    {5, Machine, u"WindowPosX", false, Within<0, 2'147'483'647>},
    {6, Machine, u"WindowPosY", false, Within<0, 2'147'483'647>},
    {7, Machine, u"WindowSizeX", false, Within<20>},
    {8, Machine, u"WindowSizeY", false, Within<20>},
    {34, Machine, u"SealedSeed", false, Unlimited},
    {35, Machine, u"SealedCount", false, Unlimited},
    {36, Machine, u"CameraFov", false, Within<50, 100>},
    {37, Machine, u"CameraRotationSpeed", false, Within<25, 175>},
};

// In the order of PrEnum. The spans only refer to the arrays above, which therefore have to exist
// as long as the program runs.
const PrEnumDef PR_ENUMS[PrEnumCount] = {
    {u"CharSortOrder", UP_TO_2}, {u"MultiSample", UP_TO_4},    {u"Reflections", UP_TO_3}, {u"ShaderQuality", UP_TO_3},
    {u"ShadowQuality", UP_TO_4}, {u"TerrainQuality", UP_TO_4}, {u"UiScale", SCALES},
};

// Strings have no ids: a record holds those of its store one after the other, in this order. A new
// string of the account therefore belongs after SlotOrder, otherwise existing records would be
// read into the wrong one.
const PrStringDef PR_STRINGS[PrStringCount] = {
    {Machine, u"Email", false},
    {Account, u"SlotOrder", true},
    {Machine, u"SecurityCharacterName", true},
};

s32 PrIntToExternal(const PrIntDef& def, s32 value) {
    if (def.map.empty())
        return value;
    auto pair = std::find_if(def.map.begin(), def.map.end(), [&](const PrValuePair& p) { return p.internal == value; });
    // The state should only hold internal values that the map knows, as PrIntFromExternal returns
    // them. With METHOD_MAP, 3 gives 7, but 8 has no pair and stops here, because the end of the
    // map can't be dereferenced.
    ASSERT(pair != def.map.end());
    return pair->external;
}

s32 PrIntFromExternal(const PrIntDef& def, s32 value) {
    if (def.map.empty())
        return def.clamp(value);
    // Searches the other column, so 7 in METHOD_MAP gives 3 again. An unknown number is no error
    // here, as it comes from a record: it takes the internal value of the first pair.
    auto pair = std::find_if(def.map.begin(), def.map.end(), [&](const PrValuePair& p) { return p.external == value; });
    return (pair == def.map.end() ? def.map.front() : *pair).internal;
}

// Derives the row from the index instead of keeping a table of PrWindowDef. Window 49 gives {27,
// Account, true}, window 69 {66, Machine, false} and window 92 {94, Character, false}.
PrWindowDef PrGetWindowDef(u32 index) {
    ASSERT(index < PrWindowCount);
    PrStore store = Account;
    if (index == PrWindowOfMachine)
        store = Machine;
    else if (index == PrWindowOfCharacter)
        store = Character;
    return {WINDOW_IDS[index], store, index < SHOWN_WINDOW_COUNT};
}

s32 PrFindFlag(u32 id, PrStore store) {
    return FindIndex(PrFlagCount, [](u32 i) { return PR_FLAGS[i]; }, id, store);
}
// WriteInts uses the result as an index without testing for -1. That works because it only asks
// for ids that it has just collected from PR_INTS for the same store.
s32 PrFindInt(u32 id, PrStore store) {
    return FindIndex(PrIntCount, [](u32 i) { return PR_INTS[i]; }, id, store);
}
// PrGetWindowDef serves as the table here. FindIndex stays below PrWindowCount, so its assertion
// holds.
s32 PrFindWindow(u32 id, PrStore store) { return FindIndex(PrWindowCount, PrGetWindowDef, id, store); }
