/*
 * Checks the random generators: CRandom, which takes two seeds, CRandomLcg, which takes one, and
 * the global functions, whose state belongs to the thread's property table. Fixed numbers and
 * equal seeds make sure that the sequences stay the same.
 */
#include "Base/Platform/Prop.h"
#include "Base/rtl/Random.h"

#include <gtest/gtest.h>
#include <set>

TEST(Random, ZeroSeedsSelectDefaults) {
    // A seed of 0 is replaced by the constant given to b.
    CRandom a(0, 0), b(0x1F123BB5, 0x159A55E5);
    for (int i = 0; i < 100; ++i)
        ASSERT_EQ(a.NextU32(), b.NextU32());
    for (int i = 0; i < 10'000; ++i) {
        f32 x = a.NextFloat();
        ASSERT_TRUE(x >= 0 && x < 1);
    }
}

// The 39th number is the first one that differs from the standard generator.
TEST(Random, LcgSequenceIsFixed) {
    CRandomLcg random(0);
    EXPECT_EQ(random.NextU32(), 264'553'971u);
    // Skips the numbers 2 to 38.
    for (int i = 2; i < 39; ++i)
        random.NextU32();
    EXPECT_EQ(random.NextU32(), 2'099'406'802u);
    random.Reset();
    EXPECT_EQ(random.NextU32(), 264'553'971u);
}

TEST(Random, NextRangeIncludesUpperBoundButRandomRangeDoesNot) {
    std::set<u32> withEnd, withoutEnd;
    CRandomLcg random;
    // With 1000 draws it is practically impossible to miss one of six values by chance.
    for (int i = 0; i < 1000; ++i) {
        withEnd.insert(random.NextRange(1, 6));
        withoutEnd.insert(RandomRange(1, 6));
    }
    EXPECT_EQ(withEnd, (std::set<u32>{1, 2, 3, 4, 5, 6}));
    EXPECT_EQ(withoutEnd, (std::set<u32>{1, 2, 3, 4, 5}));
}

TEST(Random, EachContextHasItsOwnGenerator) {
    PropTable* table = PropTableCreate(0);
    PropSetThreadTable(table);
    RandomSeed(1, 2);
    u32 first = RandomU32();
    PropSetThreadTable(nullptr);
    // Draws from the generator used without a table. The one in the table must not advance, so its
    // next number is still the second after its seeds.
    RandomU32();
    PropSetThreadTable(table);
    CRandom expected(1, 2);
    EXPECT_EQ(expected.NextU32(), first);
    EXPECT_EQ(expected.NextU32(), RandomU32());
    PropSetThreadTable(nullptr);
    PropTableDestroy(table);
}
