/*
 * Checks TBTree by its visible results: a long random run against a std::multiset, a search with a
 * custom callback, and a change during iteration. Elements are ordered by size alone, so many may
 * compare equal, and an iterator yields the largest first. GetSizes turns a tree into a vector for
 * comparison.
 */
#include "Base/rtl/BTree.h"

#include <gtest/gtest.h>
#include <random>
#include <set>

namespace {

struct Extent {
    u32 size, offset;
};
int CompareSizes(const Extent& a, const Extent& b) { return a.size < b.size ? -1 : a.size > b.size; }
using Tree = TBTree<Extent, CompareSizes>;

std::vector<u32> GetSizes(const Tree& tree) {
    std::vector<u32> sizes;
    Tree::Iterator iterator(tree);
    while (const Extent* extent = iterator.Next())
        sizes.push_back(extent->size);
    return sizes;
}

}

TEST(BTree, MatchesMultisetAfterRandomInsertionsAndRemovals) {
    std::mt19937 random(7);
    Tree tree;
    std::multiset<u32, std::greater<>> expected;
    // At first the tree mostly grows. Then it mostly shrinks, until it is empty.
    for (u32 round = 0; round < 40'000 || !expected.empty(); ++round) {
        u32 size = random() % 3000;
        // Insertions have a 70% chance in the first 20,000 rounds and 20% after that, so the loop
        // does reach an empty multiset.
        if (random() % 100 < (round < 20'000 ? 70 : 20)) {
            tree.Insert({size, round});
            expected.insert(size);
        } else if (!expected.empty()) {
            // In descending order, lower_bound finds the largest size that is not above the wanted
            // one. If there is none, the largest of all is taken, so the removal must succeed.
            auto next = expected.lower_bound(size);
            size = next == expected.end() ? *expected.begin() : *next;
            ASSERT_TRUE(tree.Remove({size}));
            // Erasing by iterator removes one copy. Erasing by value would remove all equal sizes,
            // while the tree loses one element.
            expected.erase(expected.find(size));
        }
        if (round % 1000 == 0) {
            ASSERT_EQ(GetSizes(tree), std::vector<u32>(expected.begin(), expected.end()));
        }
    }
    EXPECT_TRUE(tree.IsEmpty());
    EXPECT_FALSE(tree.Remove({1}));
    EXPECT_EQ(Tree::Iterator(tree).Next(), nullptr);
}

TEST(BTree, SearchCallbackCanFindBestFit) {
    Tree tree;
    for (u32 i = 0; i < 1000; ++i)
        tree.Insert({i * 10, i});
    for (u32 wanted : {0, 1, 10, 4321, 9990, 9991}) {
        const Extent* best = nullptr;
        // The sign of the result steers the descent, and the callback notes the smallest
        // sufficient size it passes. For 4321 no element is equal, but 4330 lies on the path.
        const Extent* exact = tree.Find([&](const Extent& extent) {
            if (extent.size >= wanted && (!best || extent.size < best->size))
                best = &extent;
            return CompareSizes({wanted}, extent);
        });
        EXPECT_EQ(exact != nullptr, wanted % 10 == 0);
        if (wanted > 9990)
            EXPECT_EQ(best, nullptr);
        else
            EXPECT_EQ(best->size, (wanted + 9) / 10 * 10);
    }
    tree.Clear();
    EXPECT_EQ(GetSizes(tree), std::vector<u32>{});
}

TEST(BTreeDeathTest, InsertingWhileIteratingIsFatal) {
    Tree tree;
    tree.Insert({1});
    Tree::Iterator iterator(tree);
    EXPECT_EXIT(tree.Insert({2}), testing::ExitedWithCode(1), "m_iteratorCount");
}
