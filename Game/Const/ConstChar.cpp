/*
 * Supplies text ids and other constants for professions, factions and mercenary slots, and
 * converts between the two numberings of appearance options. An option's number across all
 * campaigns is its number within the campaign plus the option counts of the campaigns before it.
 * GetFirstOption adds these counts up, and FindOption takes them off again. Both get them from
 * ConstCharGetAppearanceCount, so a conversion can only be reversed with the same profession and
 * sex.
 */
#include "Game/Const/ConstChar.h"

#include "Engine/Model/CpsApi.h"
#include "Game/Client/CharData.h"
#include "Game/Const/ConstColor.h"

#include <iterator>

namespace {

constexpr u32 PLAYABLE_PROFESSIONS = PROFESSION_COUNT - 1;    // without profession 0
constexpr u32 CAMPAIGN_COUNT = 3;

// Returns the index of a profession in tables without profession 0.
u32 GetProfessionIndex(u32 profession) {
    // Profession 0 has no entry in these tables; the subtraction would wrap around to a huge
    // index.
    ASSERT(profession >= 1 && profession <= PLAYABLE_PROFESSIONS);
    return profession - 1;
}

// Returns the number of a campaign's first option, counted across all campaigns.
u32 GetFirstOption(u32 field, u32 campaign, u32 profession, u32 sex) {
    // If campaigns 0 and 1 have 10 and 5 options, campaign 2 starts at 15. Campaign 0 starts at 0,
    // as the loop doesn't run.
    u32 first = 0;
    for (u32 i = 0; i < campaign; ++i)
        first += ConstCharGetAppearanceCount(field, i, profession, sex);
    return first;
}

// Converts an option of a packed appearance to its campaign and its number there. `value` counts the options of all
// campaigns, one campaign after the other.
AppearanceOption FindOption(u32 field, u32 value, u32 profession, u32 sex) {
    constexpr u32 valueCount = 32;                      // higher values can only come from outdated stored data
    if (value >= valueCount)
        value = 0;
    for (u32 campaign = 0; campaign < CAMPAIGN_COUNT; ++campaign) {
        const u32 count = ConstCharGetAppearanceCount(field, campaign, profession, sex);
        if (value < count)
            return {campaign, value};
        // With counts of 10, 5 and 5, value 12 becomes 2 here and is then found as {1, 2}. A
        // campaign without options for the profession is passed over, since no value is below 0.
        value -= count;
    }
    // Only the excess is left of `value` by now: with the same counts, 22 ends as {0, 2}.
    return {0, value};    // higher than any option; callers wrap it around
}

}  // namespace

u32 ConstCharGetProfessionName(u32 profession) {
    static constexpr u32 names[PROFESSION_COUNT] = {2040, 2041, 2042, 2043, 2044, 2045, 2046, 2047, 2048, 31548, 31549};
    ASSERT(profession < PROFESSION_COUNT);
    return names[profession];
}

u32 ConstCharGetProfessionShortName(u32 profession) {
    static constexpr u32 names[PROFESSION_COUNT] = {2049, 2050, 2051, 2052, 2053, 2054, 2055, 2056, 2057, 31553, 31554};
    ASSERT(profession < PROFESSION_COUNT);
    return names[profession];
}

u32 ConstCharGetProfessionDescription(u32 profession) {
    static constexpr u32 texts[PROFESSION_COUNT] = {2058, 2059, 2060, 2061, 2062, 2063, 2064, 2065, 2066, 31556, 34524};
    ASSERT(profession < PROFESSION_COUNT);
    return texts[profession];
}

u32 ConstCharGetProfessionChapter(u32 profession) {
    // 0 stands for professions that aren't tied to one campaign. The others are counted from 1,
    // unlike the `campaign` parameters in this file.
    static constexpr u32 chapters[PROFESSION_COUNT] = {0, 0, 0, 0, 0, 0, 0, 2, 2, 3, 3};
    ASSERT(profession < PROFESSION_COUNT);
    return chapters[profession];
}

u32 ConstCharGetFactionName(u32 faction) {
    static constexpr u32 names[] = {27709, 27710, 27711, 95122};
    ASSERT(faction < std::size(names));
    return names[faction];
}

u32 ConstCharGetRewardName(u32 kind) {
    static constexpr u32 names[] = {33633, 33635, 33634};
    // Kinds are counted from 1, so kind 1 is the first entry and 0 is invalid.
    ASSERT(kind >= 1 && kind <= std::size(names));
    return names[kind - 1];
}

u32 ConstCharGetMercenaryHero(u32 slot) {
    constexpr u32 firstHero = 28, slots = 8;
    ASSERT(slot < slots);
    // Slots 0 to 7 are heroes 28 to 35.
    return firstHero + slot;
}

bool ConstIsCannonKind(u32 group) { return group == 0x6E6F6E63 || group == 0x6E6F6E6E; }    // 'nonc' and 'nonn'

u32 ConstCharGetAppearanceCount(u32 field, u32 campaign, u32 profession, u32 sex) {
    ASSERT(field < CHAR_APPEARANCE_FIELDS && campaign < CAMPAIGN_COUNT && sex < 2);
    ASSERT(profession >= 1 && profession <= PLAYABLE_PROFESSIONS);
    const u32 onlyCampaign = ConstCharGetProfessionChapter(profession);     // counted from 1; 0: all have it
    // Profession 7 has chapter 2, so only campaign 1 gets past this line. Without the test for 0
    // the subtraction would wrap around, and professions that all campaigns have would get no
    // options at all.
    if (onlyCampaign && campaign != onlyCampaign - 1)
        return 0;
    const auto countComponents = [=](u32 type) { return u32(CompositeGetList(type, campaign, profession).size()); };
    switch (field) {
    case CHAR_FACE: return countComponents(sex ? COMPOSITE_FACE_1 : COMPOSITE_FACE_0);
    case CHAR_HAIR_STYLE: return countComponents(sex ? COMPOSITE_HAIR_1 : COMPOSITE_HAIR_0);
    case CHAR_HAIR_COLOR: return u32(ConstColorHairGetPalette(campaign, sex, profession).size());
    case CHAR_SKIN_COLOR: return u32(ConstColorSkinGetPalette(campaign, sex, profession).size());
    default: return 0;
    }
}

u32 ConstCharGetHairStyle(u32 option, u32 campaign, u32 profession, u32 sex) {
    // `option` must be below the campaign's own count, or the result is a number that belongs to a
    // later campaign.
    return GetFirstOption(CHAR_HAIR_STYLE, campaign, profession, sex) + option;
}
u32 ConstCharGetHairColor(u32 option, u32 campaign, u32 profession) {
    // The colours of sex 0 are counted for both sexes, here and in the functions for colours
    // below. The numbers therefore fit both only if their palettes are equally large in each
    // campaign.
    return GetFirstOption(CHAR_HAIR_COLOR, campaign, profession, 0) + option;
}
u32 ConstCharGetSkinColor(u32 option, u32 campaign, u32 profession) {
    return GetFirstOption(CHAR_SKIN_COLOR, campaign, profession, 0) + option;
}
AppearanceOption ConstCharMapHairStyle(u32 value, u32 profession, u32 sex) {
    return FindOption(CHAR_HAIR_STYLE, value, profession, sex);
}
AppearanceOption ConstCharMapHairColour(u32 value, u32 profession) {
    return FindOption(CHAR_HAIR_COLOR, value, profession, 0);
}
AppearanceOption ConstCharMapSkinColour(u32 value, u32 profession) {
    return FindOption(CHAR_SKIN_COLOR, value, profession, 0);
}

u32 ConstCharGetHairColorTotal(u32 profession) {
    // Written out instead of added up from the palettes, so a change to the palettes has to be
    // repeated here.
    static constexpr u32 totals[PLAYABLE_PROFESSIONS] = {24, 27, 24, 28, 30, 30, 7, 7, 16, 16};
    return totals[GetProfessionIndex(profession)];
}
u32 ConstCharGetSkinColorTotal(u32 profession) {
    static constexpr u32 totals[PLAYABLE_PROFESSIONS] = {22, 21, 20, 20, 18, 22, 6, 7, 8, 8};
    return totals[GetProfessionIndex(profession)];
}
u32 ConstCharGetHairStyleTotal(u32 profession, u32 sex) {
    // The first index is the sex. The largest total, 32, just fits FindOption, which accepts
    // values up to 31; one more option there would be read as option 0.
    static constexpr u32 totals[2][PLAYABLE_PROFESSIONS] = {
        {26, 27, 28, 27, 25, 27, 8, 9, 11, 12},
        {29, 29, 26, 32, 29, 28, 10, 10, 13, 11},
    };
    ASSERT(sex < 2);
    return totals[sex][GetProfessionIndex(profession)];
}
