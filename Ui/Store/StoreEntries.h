#pragma once
#include "Base/rtl/Types.h"

// The catalogue entries that the store's rules and pages treat specially. Each value is the entry's index in the
// catalogue.

enum StoreEntry : u32 {
    STORE_ENTRY_THIRD_CAMPAIGN = 14,
    STORE_ENTRY_EXPANSION = 17,
    STORE_ENTRY_FIRST_AND_EXPANSION = 18,
    STORE_ENTRY_SLOT = 19,
    STORE_ENTRY_SKILL_PACK = 27,                  // of the first campaign
    STORE_ENTRY_SECOND_SKILL_PACK = 28,           // of the second campaign
    STORE_ENTRY_THIRD_SKILL_PACK = 29,            // of the third campaign
    STORE_ENTRY_CORE_SKILLS = 49,
    STORE_ENTRY_SKILLS = 50,                      // of the first campaign
    STORE_ENTRY_SECOND_SKILLS = 51,               // of the second campaign
    STORE_ENTRY_THIRD_SKILLS = 52,                // of the third campaign
    STORE_ENTRY_EXPANSION_SKILLS = 53,
    STORE_ENTRY_ARENA = 54,
    STORE_ENTRY_ITEMS = 55,
    STORE_ENTRY_MISSIONS = 56,
    STORE_ENTRY_UPGRADE = 57,
    STORE_ENTRY_FIRST_SERVICE = 58,
    STORE_ENTRY_MAKEOVER = 61,
    STORE_ENTRY_LAST_SERVICE = 62,
    STORE_ENTRY_ALL_CAMPAIGNS = 63,
    STORE_ENTRY_PAIR = 64,                        // the first campaign with the expansion
    STORE_ENTRY_SECOND_PAIR = 65,                 // the second campaign with the expansion
    STORE_ENTRY_THIRD_PAIR = 66,                  // the third campaign with the expansion
    STORE_ENTRY_EVERYTHING = 67,
    STORE_ENTRY_FIRST_OF_TRIO = 80,               // three items in a row, followed by the pack of all three
    STORE_ENTRY_TRIO = 83,
    STORE_ENTRY_ONE_HERO = 87,
    STORE_ENTRY_THREE_HEROES = 88,
    STORE_ENTRY_ALL_HEROES = 89,
    STORE_ENTRY_ALL_COSTUMES = 99,
    // Packs of two costumes, which STORE_ENTRY_ALL_COSTUMES also contains.
    STORE_ENTRY_COSTUMES_1 = 70,
    STORE_ENTRY_COSTUMES_2 = 79,
    STORE_ENTRY_COSTUMES_3 = 98,
};

constexpr bool StoreIsInRange(u32 entry, u32 first, u32 last) { return entry >= first && entry <= last; }

struct StoreEntryRange {
    u32 first, last;
    constexpr bool Contains(u32 entry) const { return StoreIsInRange(entry, first, last); }
};
constexpr StoreEntryRange STORE_FIRST_CAMPAIGN_WITH_EXTRAS = {31, 36}, STORE_FIRST_CAMPAIGN_WITH_EXTRAS_2 = {43, 48};
constexpr StoreEntryRange STORE_FIRST_CAMPAIGN_EXTRAS = {37, 42};         // without the campaign
constexpr StoreEntryRange STORE_SERVICES = {STORE_ENTRY_FIRST_SERVICE, STORE_ENTRY_LAST_SERVICE};
