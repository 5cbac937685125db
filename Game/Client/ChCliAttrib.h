#pragma once
#include "Base/rtl/Types.h"

#include <span>

// Attributes and professions of the player's character and heroes. A change shows at once and is confirmed later.

struct AttributeEntry {
    u32 attribute;
    s32 rank;                                               // bought
    s32 effectiveRank;                                      // with all bonuses
    u32 refund;                                             // points for one rank less
    u32 cost;                                               // points for one more; CHAR_NO_COST: not possible
};

bool CharCliAttribHasAgent(u32 agent);                      // the agent must have attributes for all the others
const AttributeEntry* CharCliAttribNextListed(u32 agent, u32& cursor);      // null behind the last
const AttributeEntry& CharCliAttribGetEntry(u32 agent, u32 attribute);
u32  CharCliAttribGetFreePoints(u32 agent);
u32  CharCliAttribGetTotalPoints(u32 agent);
bool CharCliAttribRaise(u32 agent, u32 attribute);          // false: refused
bool CharCliAttribLower(u32 agent, u32 attribute);
void CharCliAttribApplyAll(u32 agent, std::span<const u32> attributes, std::span<const u32> ranks);

constexpr u32 PROFESSION_UNKNOWN = 11;
u32  CharCliGetPrimaryProfession(u32 agent);
u32  CharCliGetSecondaryProfession(u32 agent);
u32  CharCliGetProfessionBits(u32 agent);                   // what it can take as secondary, a bit for each
