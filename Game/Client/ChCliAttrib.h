#pragma once
#include "Base/rtl/Types.h"

#include <span>

// Attributes and professions of the player's character and heroes. Changes are visible at once and confirmed by the
// server later.

struct AttributeEntry {
    u32 attribute;
    s32 rank;                                               // bought with points
    s32 effectiveRank;                                      // including all bonuses
    u32 refund;                                             // points returned for lowering it by one rank
    u32 cost;                                               // points for the next rank; CHAR_NO_COST: impossible
};

bool CharCliAttribHasAgent(u32 agent);                      // required by all functions below
const AttributeEntry* CharCliAttribNextListed(u32 agent, u32& cursor);      // null after the last
const AttributeEntry& CharCliAttribGetEntry(u32 agent, u32 attribute);
u32  CharCliAttribGetFreePoints(u32 agent);
u32  CharCliAttribGetTotalPoints(u32 agent);
bool CharCliAttribRaise(u32 agent, u32 attribute);          // false: not possible
bool CharCliAttribLower(u32 agent, u32 attribute);
void CharCliAttribApplyAll(u32 agent, std::span<const u32> attributes, std::span<const u32> ranks);

constexpr u32 PROFESSION_UNKNOWN = 11;
u32  CharCliGetPrimaryProfession(u32 agent);
u32  CharCliGetSecondaryProfession(u32 agent);
u32  CharCliGetProfessionBits(u32 agent);                   // possible secondary professions, one bit for each
