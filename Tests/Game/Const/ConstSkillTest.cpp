#include "Game/Const/ConstSkill.h"

#include "Game/Const/ConstAttrib.h"

#include <gtest/gtest.h>

TEST(ConstSkill, ValuesScaleWithRank) {
    struct { s32 rank, low, high, value; } cases[] = {{12, 5, 80, 65}, {0, -5, 10, 0}, {15, 30, 60, 60}, {7, 0, 10, 5}};
    for (const auto& c : cases)
        EXPECT_EQ(ConstSkillScaleValue(c.rank, c.low, c.high), c.value) << c.rank << " of " << c.low << ", " << c.high;
}

TEST(ConstSkill, DuplicateSkillsConflict) {
    const u32 bar[8] = {1, 0, 0, 100, 0, 1, 0, 0};
    EXPECT_EQ(ConstSkillBarConflicts(1, 2, bar), 0b100001u);
    EXPECT_EQ(ConstSkillBarConflicts(100, 0, bar), 0b1000u);
}

TEST(ConstSkill, OnlyOneEliteSkillFitsOnTheBar) {
    constexpr u32 elite = 3205, otherElite = 3212, plain = 1;
    const u32 bar[8] = {0, 0, 0, 0, 0, 0, 0, elite};
    EXPECT_EQ(ConstSkillBarConflicts(plain, 0, bar), 0u);
    EXPECT_EQ(ConstSkillBarConflicts(otherElite, 0, bar), 0b1000'0000u);
}

TEST(ConstAttrib, ProfessionsHaveOnePrimaryAttribute) {
    struct { u32 profession, count, primaryAttribute; } cases[] = {{1, 5, 17}, {4, 4, 6}, {7, 4, 35}, {10, 4, 44}};
    for (const auto& c : cases) {
        u32 count = 0, primaryAttribute = 0, attribute;
        for (u32 cursor = 0; (attribute = ConstAttribNextOfProfession(c.profession, cursor)) < ATTRIBUTE_COUNT; ++count)
            primaryAttribute += ConstAttribGetPrimaryOnly(attribute) ? attribute : 0;
        EXPECT_EQ(count, c.count) << c.profession;
        EXPECT_EQ(primaryAttribute, c.primaryAttribute) << c.profession;
    }
}
