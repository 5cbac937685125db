#include "Game/Const/ConstSkill.h"

#include "Base/rtl/Math.h"
#include "Game/Const/ConstTable.h"

const SkillRecord& ConstSkillGet(u32 skill) {
    static const ConstTable<SkillRecord, SKILL_COUNT> skills{
#include "Game/Const/Data/Skills.txt"
    };
    return skills[skill];
}

s32 ConstSkillGetEnergy(u32 energyCode) {
    static constexpr s32 energy[] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 15, 25, 40, 60, 90, 135, 200, -1};
    ASSERT(energyCode < std::size(energy));
    return energy[energyCode];
}

s32 ConstSkillScaleValue(s32 rank, s32 atRank0, s32 atRank15) {
    return std::max(0, atRank0 + MathRoundI(f32((atRank15 - atRank0) * rank) / 15));
}

bool ConstSkillIsTypeGroup(u32 type) {
    return type == SKILL_TYPE_POSTURE || type == SKILL_TYPE_CALL || type == SKILL_TYPE_PLAIN_2 ||
           type == SKILL_TYPE_PET_ATTACK;
}

u32 ConstSkillBarConflicts(u32 skill, u32 targetSlot, std::span<const u32, 8> bar) {
    constexpr u32 maxLimited = 3;
    constexpr u32 titleA = 5, titleB = 6;               // a bar can't contain skills of both titles
    const SkillRecord& added = ConstSkillGet(skill);
    u32 conflicts = 0, limitedCount = 0;
    const auto isConflict = [&](u32 slot) {
        const SkillRecord& other = ConstSkillGet(bar[slot]);
        const u32 commonFlags = added.flags & other.flags;
        if (bar[slot] == skill && !(added.flags & SKILL_REPEATABLE))
            return true;
        // The added skill replaces the one in the target slot, so that one doesn't count for these limits.
        if (slot != targetSlot) {
            if (commonFlags & SKILL_ELITE)
                return true;
            if (commonFlags & SKILL_LIMITED && ++limitedCount >= maxLimited)
                return true;
        }
        return (added.title == titleA && other.title == titleB) || (added.title == titleB && other.title == titleA);
    };
    // Checks the slots from right to left, so that the leftmost of too many limited skills are removed.
    for (u32 slot = u32(bar.size()); slot-- > 0;) {
        if (isConflict(slot))
            conflicts |= 1u << slot;
    }
    return conflicts;
}
