#include "Game/Const/ConstSealedDeck.h"

#include <gmock/gmock.h>

using testing::Contains;
using testing::ElementsAreArray;

static std::vector<u32> Draw(u32 seed, u32 profession, bool skipElites, u32 size = SEALED_DECK_SIZE) {
    TArray<u32> skills;
    ConstSealedDeckGenerate(skills, seed, size, profession, skipElites);
    return {skills.begin(), skills.end()};
}

// Some windows list the whole deck, and others check single skills.
TEST(ConstSealedDeck, ContainsExactlyTheGeneratedSkills) {
    for (u32 seed : {1u, 77u, 0xFFFFFFFFu}) {
        for (u32 profession = 1; profession <= 10; ++profession) {
            const std::vector<u32> core = Draw(seed, profession, true), skills = Draw(seed, profession, false);
            EXPECT_EQ(core.size(), ConstSealedDeckCoreCount(SEALED_DECK_SIZE, profession)) << profession;
            const size_t eliteCount = skills.size() - core.size();
            EXPECT_EQ(eliteCount, ConstSealedDeckEliteCount(SEALED_DECK_SIZE, profession)) << profession;
            for (u32 i = 0; i < skills.size(); ++i)
                EXPECT_TRUE(ConstSealedDeckContains(skills[i], seed, profession, i >= core.size())) << skills[i];
            EXPECT_FALSE(ConstSealedDeckContains(3400, seed, profession, false));
        }
    }
}

TEST(ConstSealedDeck, SkillsOfAProfessionDoNotDependOnOthers) {
    constexpr u32 firstProfession = 7;                      // the first one in the deck
    const std::vector<u32> professionSkills = Draw(5, firstProfession, false);
    std::vector<u32> firstSkills = Draw(5, SEALED_ALL_PROFESSIONS, false);
    firstSkills.resize(professionSkills.size());
    EXPECT_THAT(firstSkills, ElementsAreArray(professionSkills));
    EXPECT_THAT(professionSkills, Contains(814u));
    constexpr u32 required[] = {780, 1988, 1021, 1987, 1022};
    u32 requiredCount = 0;
    for (u32 skill : professionSkills)
        requiredCount += u32(std::ranges::count(required, skill));
    EXPECT_GE(requiredCount, 1u);
    EXPECT_TRUE(Draw(0, SEALED_ALL_PROFESSIONS, false).empty());
    EXPECT_EQ(Draw(5, 1, false, 24).size(), 24u);
}
