#pragma once
#include "Engine/Frame/Frame.h"

// All about one skill. It asks about drags as a skill list does.
intptr_t GmCtlSkCardProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {
    SK_CARD_SET_AGENT = 64,                         // a: whose rank counts; 0: all ranks
    SK_CARD_SET_FLAGS = 65,                         // a: SkListEntryFlag
    SK_CARD_SET_SKILL = 66,                         // a: skill, 0: none
};

// What the card shares with the entries of a list.
struct SkListEntryRecord;
u32  SkEntryGetTag(u32 flags);                      // text id, or TextIdNone
void SkEntryShow(HFrame image, const SkListEntryRecord& entry);
// Drags the skill from the source, if the asker's parent allows it.
void SkListOfferDrag(HFrame asker, HFrame source, const SkListEntryRecord& entry, u32 agent);
