/*
 * Checks the growth of IdCache at exact slot counts, then its contents against a std::set.
 */
#include "Base/rtl/IdCache.h"

#include <gtest/gtest.h>
#include <random>
#include <set>

TEST(IdCache, GrowsBeforeTwoThirdsAreFull) {
    IdCache ids;
    EXPECT_FALSE(ids.Contains(1));
    ids.Reserve(512);
    EXPECT_EQ(ids.SlotCount(), 1024u);
    ids.Reserve(3);
    EXPECT_EQ(ids.SlotCount(), 8u);
    // Ids with the same low bits, and one that belongs in the last slot.
    u32 newIds[] = {7, 15, 23, 8, 7, 15};
    ids.InsertMany(4, newIds);
    // Five ids fit in eight slots, since two thirds of 8 is 5.33.
    EXPECT_TRUE(ids.Insert(16));
    EXPECT_EQ(ids.SlotCount(), 8u);
    // The room for a sixth id is made before the search finds 16 already there, so even a failed
    // insertion doubles the table.
    EXPECT_FALSE(ids.Insert(16));
    EXPECT_EQ(ids.SlotCount(), 16u);
    ids.InsertMany(2, newIds + 4);
    EXPECT_EQ(ids.SlotCount(), 16u);
    EXPECT_EQ(ids.Count(), 5u);
    // Reserve changes an empty cache only. This one holds five ids and keeps its size.
    ids.Reserve(1000);
    EXPECT_EQ(ids.SlotCount(), 16u);
    ids.Clear();
    EXPECT_FALSE(ids.Contains(7));
    EXPECT_EQ(ids.SlotCount(), 16u);
}

TEST(IdCache, MatchesStdSet) {
    std::mt19937 random(3);
    IdCache ids;
    std::set<u32> expected;
    for (int i = 0; i < 20'000; ++i) {
        u32 id = 1 + random() % 30'000;
        ASSERT_EQ(ids.Insert(id), expected.insert(id).second);
    }
    for (u32 id = 1; id <= 30'000; ++id)
        ASSERT_EQ(ids.Contains(id), expected.contains(id));
    EXPECT_EQ(ids.Count(), expected.size());
}
