#pragma once
#include "Base/rtl/Types.h"

#include <span>

// A skill bar may contain the same skill several times. These copies are numbered from 0, in the order of their slots.
// A skill and its copy number still identify the slot after the skill has moved. Agents without a bar have eight empty
// slots.

constexpr u32 SKILLBAR_SLOTS = 8;
constexpr u32 SKILL_RECHARGE_NEVER = 0x7FFFFFFF;

struct SkillCopy { u32 skill = 0, copy = 0; };              // skill 0: empty

SkillCopy CharCliGetSkillbarSlot(u32 agent, u32 slot);
u32  CharCliSkillbarGetShownAdrenaline(u32 agent, u32 slot);        // 25 for each strike
u32  CharCliSkillbarGetRecharge(u32 agent, u32 slot);               // remaining ms; 0: ready
bool CharCliSkillbarGetSlotFlag(u32 agent, u32 slot);               // the hero doesn't use it automatically
bool CharCliSkillbarIsSlotPending(u32 agent, u32 slot);
bool CharCliSkillbarIsSlotActive(u32 agent, u32 slot);

u32  CharCliIsSkillUnlocked(u32 skill);                             // the number of learnt copies
bool CharCliNextUnlockedSkill(u32& cursor, u32& skill, u32& count);
// Enumerates the skills of a campaign and profession that templates can contain. Begin with skill 0.
bool CharCliNextSkillByKeys(u32 chapter, u32 profession, u32& skill);

// Changes to the bar are visible immediately. In combat instances, skills can usually only be moved.
void CharCliSkillbarChangeSlot(u32 agent, u32 slot, u32 skill, u32 copy);
void CharCliSkillbarChangeAll(u32 agent, std::span<const u32> skills);
void CharCliSkillbarMoveSlot(u32 agent, u32 from, u32 to);          // swaps both slots
// Call this after a request that the server may answer with the whole bar. Outdated answers can then be ignored.
void CharCliSkillbarRecordChange(u32 agent);

void CharCliUseSkill(u32 agent, u32 slot, u32 target, bool announce);
void CharCliSkillbarUseHeroSkill(u32 agent, u32 slot, u32 target);
void CharCliSkillbarCancelHeroSkill(u32 agent, u32 slot);
