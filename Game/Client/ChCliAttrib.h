#pragma once
#include "Base/rtl/Types.h"

#include <span>

// Attributes and professions of the player's character and heroes. The player's changes are visible immediately, and
// the server confirms them later.

struct AttributeEntry {
    u32 attribute;
    s32 rank;                                               // bought with points
    s32 effectiveRank;                                      // including all bonuses
    u32 refund;                                             // points returned for lowering the rank by one
    u32 cost;                                               // points for the next rank; CHAR_NO_COST: can't be raised
};

bool CharCliAttribHasAgent(u32 agent);                      // the functions below require it
const AttributeEntry* CharCliAttribNextListed(u32 agent, u32& cursor);      // null after the last
const AttributeEntry& CharCliAttribGetEntry(u32 agent, u32 attribute);
u32  CharCliAttribGetFreePoints(u32 agent);
u32  CharCliAttribGetTotalPoints(u32 agent);
bool CharCliAttribRaise(u32 agent, u32 attribute);          // returns false if it can't be raised
bool CharCliAttribLower(u32 agent, u32 attribute);          // returns false if the rank is 0
void CharCliAttribApplyAll(u32 agent, std::span<const u32> attributes, std::span<const u32> ranks);

constexpr u32 PROFESSION_UNKNOWN = 11;
u32  CharCliGetPrimaryProfession(u32 agent);
u32  CharCliGetSecondaryProfession(u32 agent);
u32  CharCliGetProfessionBits(u32 agent);                   // the possible secondary professions, one bit each
