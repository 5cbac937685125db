#pragma once
#include "Base/rtl/Types.h"

#include <span>

// What is ranked on the feats board of a map.
constexpr u32 FEAT_COUNT = 13;
struct FeatSetRecord {
    u32 feat;
    u32 map;
    u32 name;                                       // text id
    u32 amount;                                     // rows of its list
};
const FeatSetRecord& ConstFeatGet(u32 feat);

// Texts that name what a skill is good for.
struct SkillHint {
    u32 group;                                      // 2 to 4
    u32 texts[4];
};
const SkillHint* ConstFeatNextHint(u32 group, u32& cursor);             // null behind the last
