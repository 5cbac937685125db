#pragma once
#include "Base/rtl/Types.h"

// The ways in which a skill list can be divided.
enum SkListGrouping : u32 {
    SKLIST_GROUP_ATTRIBUTE, SKLIST_GROUP_CHAPTER, SKLIST_GROUP_COST, SKLIST_GROUP_RARITY, SKLIST_GROUP_PROFESSION,
    SKLIST_GROUP_RECHARGE, SKLIST_GROUP_TYPE, SKLIST_GROUP_ACTIVATION, SKLIST_GROUPINGS,
};

struct SkListGroup {
    u32 key;                                        // that of an attribute is its number
    u32 order;                                      // groups of the same order stand by their labels
    const char16_t* label;                          // coded
};
// Professions are told as the agent's first, second and others, or by their names without one.
SkListGroup SkListGetGroup(u32 grouping, u32 skill, u32 agent);
