#pragma once
#include "Base/rtl/Types.h"

// The player's counters and titles.

enum CharCounter : u32 {
    COUNTER_EXPERIENCE = 0,
    COUNTER_FACTION_1 = 1, COUNTER_FACTION_1_TOTAL = 2,
    COUNTER_FACTION_2 = 3, COUNTER_FACTION_2_TOTAL = 4,
    COUNTER_FACTION_3 = 5, COUNTER_FACTION_3_TOTAL = 6,
    COUNTER_LEVEL = 9,
    COUNTER_REWARD = 11, COUNTER_REWARD_TOTAL = 12,
    COUNTER_SKILL_POINTS = 13, COUNTER_SKILL_POINTS_TOTAL = 14,
    COUNTER_COUNT = 15,
};
u32 CharCliGetCounter(u32 counter);
u32 CharCliGetServerTotal(u32 number);                      // maximum points of a faction, 1 to 4
u32 CharCliCompareCounters13();                             // the faction with more points: 0, 1, or 4 if equal

struct LevelBounds { u32 start, next; };                    // in experience points
LevelBounds CharCliGetLevelXpBounds(u32 experience);

// A title has several tracks, and the player advances through them by collecting points. Each track is a level of the
// title with its own name.
struct TitleEntry {
    u32 flags;                                              // 0x1: points in tenths, 0x2: compared with the next track
    u32 points;
    u32 track;
    u32 trackStart;
    u32 nextTrack;
    u32 nextStart;                                          // ~0: this is the last track
    u32 value;                                              // the highest rank, for skills that depend on the title
    u32 firstWearableTrack;                                 // players can display the title from this track on
};
struct TitleTrack {
    u32 flags;                                              // 0x1: the rank is in tenths
    u32 rank;
    const char16_t* name;                                   // encoded string
};
enum class TitleText { Label, Tooltip };

u32  CharCliNextTitleEntry(u32& cursor);                    // returns titles with points, and ~0 after the last
const TitleEntry& CharCliGetTitleEntry(u32 title);          // the title must have been received
const char16_t* CharCliGetTitleEntryText(u32 title, TitleText type);
u32  CharCliGetTitleEntryValue(u32 title);                  // the points; 0 if the title hasn't been received
TitleTrack CharCliGetTitleTrack(u32 track);
const char16_t* CharCliGetTitleTrackText(u32 track, bool isFemale, bool withRank);
const char16_t* CharCliFormatTitleValue(u32 flags, u32 value);

// The visible equipment of the player's character: two bits each for cape, helm, costume and costume head.
u32  CharCliGetEquipVisibility();
bool CharCliIsEquipVisible(u32 bit);                        // bits 0 to 7
