#include "Base/rtl/Types.h"

#include <gtest/gtest.h>

TEST(EdErrorDeathTest, FailedAssertionEndsWithCodeOneAndSaysWhere) {
    int frames = 3;
    ASSERT(frames == 3);
    EXPECT_EXIT(ASSERT(frames == 4), testing::ExitedWithCode(1), "EdErrorTest.cpp.*frames == 4");
}
