#pragma once
#include "Base/rtl/Types.h"

#include <span>

// The rankings on the feats board of a map.
constexpr u32 FEAT_COUNT = 13;
struct FeatSetRecord {
    u32 feat;
    u32 map;
    u32 name;                                       // text id
    u32 rowCount;                                   // length of its ranking
};
const FeatSetRecord& ConstFeatGet(u32 feat);

// Strings that explain what a skill is useful for.
struct SkillHint {
    u32 group;                                      // 2 to 4
    u32 texts[4];
};
// Returns the next hint of a group, or null after the last one. `cursor` starts at 0.
const SkillHint* ConstFeatNextHint(u32 group, u32& cursor);
