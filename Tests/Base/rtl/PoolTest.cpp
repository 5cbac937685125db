/*
 * Checks how a pool sizes its blocks and hands out elements. Capacities double from block to block
 * until they reach a limit that depends on the element size: elements of 20 bytes stop at 1638,
 * which is 32,760 bytes, those of 652 bytes at 512.
 */
#include "Base/rtl/Pool.h"

#include <gtest/gtest.h>
#include <set>

TEST(Pool, BlocksGrowUpToLimit) {
    struct { size_t elementSize; std::vector<u32> capacities; } cases[] = {
        {20, {12, 24, 48, 96, 192, 384, 768, 1536, 1638, 1638}},
        {652, {1, 2, 4, 8, 16, 32, 64, 128, 256, 512, 512}},
    };
    for (const auto& c : cases) {
        Pool pool;
        std::vector<u32> capacities;
        for (size_t i = 0; i < c.capacities.size(); ++i) {
            pool.Grow(c.elementSize, "test");
            capacities.push_back(pool.NewestBlockCapacity());
        }
        EXPECT_EQ(capacities, c.capacities) << c.elementSize;
    }
}

TEST(Pool, ReusesLastFreedElementFirst) {
    struct Point { int x = 1, y = 2, z = 3; };
    TPool<Point> pool;
    std::set<Point*> usedElements;
    for (int i = 0; i < 1000; ++i) {
        Point* point = pool.Alloc();
        EXPECT_EQ(point->z, 3);
        point->z = i;
        // Nothing is freed in this loop, so an address that occurs twice would be an element with
        // two owners.
        EXPECT_TRUE(usedElements.insert(point).second);
    }
    Point* freed = *usedElements.begin();
    pool.Free(freed);
    // The reused element is constructed anew from the arguments.
    EXPECT_EQ(pool.Alloc(7, 8, 9), freed);
    EXPECT_EQ(freed->z, 9);
}
