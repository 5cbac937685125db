#include "Base/rtl/Space.h"

#include <gtest/gtest.h>

TEST(Space, LendsTheLargestFreeBlockAndGrowsIt) {
    void* large = SpaceAlloc(16'376);
    void* small = SpaceAlloc(5'460);
    SpaceFree(small);
    SpaceFree(large);
    EXPECT_EQ(SpaceAlloc(100), large);
    EXPECT_EQ(SpaceAlloc(100), small);
    SpaceFree(large);

    u8* grown = static_cast<u8*>(SpaceAlloc(65'536, true));
    EXPECT_EQ(std::count(grown, grown + 65'536, 0), 65'536);
    std::fill(grown, grown + 65'536, 1);
    SpaceFree(grown);
    TSpace<u8> huge(65'537);
    EXPECT_NE(huge.Data(), grown);
    TSpace<u16> zeroed(100, true);
    EXPECT_EQ(static_cast<void*>(zeroed.Data()), grown);
    EXPECT_EQ(zeroed[99], 0);
    EXPECT_EQ(grown[200], 1);    // only what was asked for is cleared
    SpaceFree(small);
}

TEST(SpaceDeathTest, ABlockIsGivenBackOnce) {
    void* block = SpaceAlloc(10);
    SpaceFree(block);
    EXPECT_EXIT(SpaceFree(block), testing::ExitedWithCode(1), "PriQ.h");
    int other;
    EXPECT_EXIT(SpaceFree(&other), testing::ExitedWithCode(1), "Space.cpp");
    EXPECT_EXIT((SpaceAlloc(10), std::exit(0)), testing::ExitedWithCode(1), "Space.cpp");
}
