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

// Two of the titles exclude each other: a skill bar can't contain skills of both.
static bool HaveExclusiveTitles(const SkillRecord& first, const SkillRecord& second) {
    constexpr u32 titleA = 5, titleB = 6;
    return (first.title == titleA && second.title == titleB) || (first.title == titleB && second.title == titleA);
}

// Returns one bit for each slot whose skill must be removed when `skill` is put into the target slot. The target slot's
// own bit doesn't matter, because its skill is replaced anyway.
u32 ConstSkillBarConflicts(u32 skill, u32 targetSlot, std::span<const u32, 8> bar) {
    constexpr u32 maxLimited = 3;                       // including the added skill
    const SkillRecord& added = ConstSkillGet(skill);
    u32 conflicts = 0, otherLimitedCount = 0;
    // A bar can have at most `maxLimited` skills with the flag SKILL_LIMITED. Check the slots from right to left, so
    // that the leftmost of these skills are removed if there are too many.
    for (u32 slot = u32(bar.size()); slot-- > 0;) {
        const SkillRecord& other = ConstSkillGet(bar[slot]);
        const u32 commonFlags = slot == targetSlot ? 0 : added.flags & other.flags;
        const bool isSecondCopy = bar[slot] == skill && !(added.flags & SKILL_REPEATABLE);
        const bool areBothElite = commonFlags & SKILL_ELITE;
        if (isSecondCopy || areBothElite) {
            conflicts |= 1u << slot;
            continue;                                   // doesn't count as a limited skill, because it is removed
        }
        const bool areBothLimited = commonFlags & SKILL_LIMITED;
        if (areBothLimited)
            ++otherLimitedCount;
        const bool exceedsLimit = areBothLimited && otherLimitedCount >= maxLimited;
        if (exceedsLimit || HaveExclusiveTitles(added, other))
            conflicts |= 1u << slot;
    }
    return conflicts;
}
