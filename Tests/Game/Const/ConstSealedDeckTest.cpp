#include "Game/Const/ConstSealedDeck.h"

#include <gmock/gmock.h>

using testing::Contains;
using testing::ElementsAreArray;

static std::vector<u32> Draw(u32 seed, u32 profession, bool skipElites, u32 size = SEALED_DECK_SIZE) {
    TArray<u32> skills;
    ConstSealedDeckGenerate(skills, seed, size, profession, skipElites);
    return {skills.begin(), skills.end()};
}

// One map gives the windows the whole deck and asks them for single skills.
TEST(ConstSealedDeck, BothQuestionsHaveTheSameAnswer) {
    for (u32 seed : {1u, 77u, 0xFFFFFFFFu}) {
        for (u32 profession = 1; profession <= 10; ++profession) {
            const std::vector<u32> core = Draw(seed, profession, true), all = Draw(seed, profession, false);
            EXPECT_EQ(core.size(), ConstSealedDeckCoreCount(SEALED_DECK_SIZE, profession)) << profession;
            EXPECT_EQ(all.size() - core.size(), ConstSealedDeckEliteCount(SEALED_DECK_SIZE, profession)) << profession;
            for (u32 i = 0; i < all.size(); ++i)
                EXPECT_TRUE(ConstSealedDeckContains(all[i], seed, profession, i >= core.size())) << all[i];
            EXPECT_FALSE(ConstSealedDeckContains(3400, seed, profession, false));
        }
    }
}

TEST(ConstSealedDeck, AProfessionsSkillsDontDependOnTheOthers) {
    const std::vector<u32> all = Draw(5, SEALED_ALL_PROFESSIONS, false), first = Draw(5, 7, false);
    EXPECT_THAT(std::vector(all.begin(), all.begin() + ptrdiff_t(first.size())), ElementsAreArray(first));
    EXPECT_THAT(first, Contains(814u));
    constexpr u32 required[] = {780, 1988, 1021, 1987, 1022};
    u32 count = 0;
    for (u32 skill : first)
        count += u32(std::ranges::count(required, skill));
    EXPECT_GE(count, 1u);
    EXPECT_TRUE(Draw(0, SEALED_ALL_PROFESSIONS, false).empty());
    EXPECT_EQ(Draw(5, 1, false, 24).size(), 24u);
}
