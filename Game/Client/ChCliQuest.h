#pragma once
#include "Base/rtl/Array.h"
#include "Base/rtl/MapPoint.h"

// The player's quests, and the current one, which the compass points to.

constexpr u32 QUEST_NONE = ~0u;
constexpr u32 QUEST_NO_MAP = 877;

enum QuestFlag : u32 { QUEST_HAS_DETAILS = 0x1, QUEST_HAS_MARKER = 0x2 };

// The server first sends the names, and later the details when they are displayed. The strings are never null.
struct QuestInfo {
    const char16_t* category;
    const char16_t* name;
    u32 flags;
};
struct QuestDetails {
    const char16_t* description;
    const char16_t* objective;
    const char16_t* place;                                  // the character who gave the quest
    u32 map;                                                // where that character is
};

u32  CharCliNextQuestId(u32& cursor);                       // QUEST_NONE after the last
QuestInfo CharCliGetQuestInfo(u32 quest);                   // this and the next function require a quest in the log
bool CharCliGetQuestDetails(u32 quest, QuestDetails& details);  // returns false until they are received
const TBitArray& CharCliGetQuestFlags();                    // completed quests

struct CurrentQuest {
    u32 quest = 0;                                          // 0: none
    MapPoint point;
    u32 map = QUEST_NO_MAP;
};
CurrentQuest CharCliGetCurrentQuest();
void CharCliSetCurrentQuest(u32 quest);
void CharCliClearCurrentQuest();

void CharCliSendQuestLogAction(u32 quest);                  // abandons the quest
void CharCliSendQuestChallengeAction(u32 quest);            // requests its details
