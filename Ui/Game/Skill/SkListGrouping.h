#pragma once
#include "Base/rtl/Types.h"

// The criteria by which a skill list can be grouped.
enum SkListGrouping : u32 {
    SKLIST_GROUP_ATTRIBUTE, SKLIST_GROUP_CHAPTER, SKLIST_GROUP_COST, SKLIST_GROUP_RARITY, SKLIST_GROUP_PROFESSION,
    SKLIST_GROUP_RECHARGE, SKLIST_GROUP_TYPE, SKLIST_GROUP_ACTIVATION, SKLIST_GROUPING_COUNT,
};

struct SkListGroup {
    u32 key;                                        // for an attribute, its number
    u32 order;                                      // groups with the same order are sorted by label
    const char16_t* label;                          // encoded string
};
// With an agent, the label of a profession says whether it is the agent's primary or secondary one.
SkListGroup SkListGetGroup(u32 grouping, u32 skill, u32 agent);
