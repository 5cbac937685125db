/*
 * Checks an allocator that keeps freed blocks for later requests. The largest free block is used
 * first, even for a small request, and a block that is too small can be enlarged.
 */
#include "Base/rtl/Space.h"

#include <algorithm>
#include <gtest/gtest.h>

TEST(Space, ReusesAndEnlargesLargestFreeBlock) {
    void* large = SpaceAlloc(16'376);
    void* small = SpaceAlloc(5'460);
    SpaceFree(small);
    SpaceFree(large);
    EXPECT_EQ(SpaceAlloc(100), large);
    EXPECT_EQ(SpaceAlloc(100), small);
    SpaceFree(large);

    u8* enlarged = static_cast<u8*>(SpaceAlloc(65'536, true));
    EXPECT_EQ(std::count(enlarged, enlarged + 65'536, 0), 65'536);
    std::fill(enlarged, enlarged + 65'536, 1);
    SpaceFree(enlarged);
    // One byte more than before, and the free block of 65,536 bytes isn't used.
    TSpace<u8> huge(65'537);
    EXPECT_NE(huge.Data(), enlarged);
    TSpace<u16> zeroed(100, true);
    EXPECT_EQ(static_cast<void*>(zeroed.Data()), enlarged);
    EXPECT_EQ(zeroed[99], 0);
    // The 100 elements take 200 bytes, so byte 200 is the first one left alone.
    EXPECT_EQ(enlarged[200], 1);    // only the requested size is cleared
    SpaceFree(small);
}

TEST(SpaceDeathTest, InvalidFreeAndLeakAreFatal) {
    void* block = SpaceAlloc(10);
    SpaceFree(block);
    EXPECT_EXIT(SpaceFree(block), testing::ExitedWithCode(1), "PriQ.h");
    int other;
    EXPECT_EXIT(SpaceFree(&other), testing::ExitedWithCode(1), "Space.cpp");
    // Exiting with an allocated block is fatal.
    EXPECT_EXIT((SpaceAlloc(10), std::exit(0)), testing::ExitedWithCode(1), "Space.cpp");
}
