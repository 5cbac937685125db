#pragma once
#include "Engine/Frame/Frame.h"

// A card that describes one skill. Like a skill list, it asks its parent whether the skill may be dragged.
intptr_t GmCtlSkCardProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {
    SK_CARD_SET_AGENT = 64,                         // a: agent whose rank is described; 0: all ranks
    SK_CARD_SET_FLAGS = 65,                         // a: SkListEntryFlag
    SK_CARD_SET_SKILL = 66,                         // a: skill, 0: none
};

// Functions that cards share with the entries of a list.
struct SkListEntryRecord;
u32  SkEntryGetTagText(u32 flags);                  // returns a text id, or TextIdNone
void SkEntryShowImage(HFrame image, const SkListEntryRecord& entry);
// Starts to drag the skill from `source`, if the parent of `listOrCard` allows it.
void SkListDragIfAllowed(HFrame listOrCard, HFrame source, const SkListEntryRecord& entry, u32 agent);
