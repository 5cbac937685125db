/*
 * Checks rounding, fast approximations, rectangles, vectors and plane geometry with values that
 * can be worked out by hand. Many cases lie on a boundary, such as halves, range limits, zero
 * vectors and parallel lines. Lines and segments are given as a start and a direction, not as two
 * ends.
 */
#include "Base/rtl/Math.h"

#include <gtest/gtest.h>

TEST(Math, RoundsHalvesToEven) {
    EXPECT_EQ(MathRoundI(2.5f), 2);
    EXPECT_EQ(MathRoundI(3.5f), 4);
    EXPECT_EQ(MathFloorI(-0.5f), -1);
    EXPECT_EQ(MathCeilI(-0.5f), 0);
    // -0.25 rounds to 0, which an unsigned number can hold. Its floor is -1, which is fatal in the
    // test below.
    EXPECT_EQ(MathRoundU(-0.25f), 0u);
    EXPECT_EQ(MathCeilU(4'194'302.5f), 4'194'303u);
}

TEST(MathDeathTest, RoundingNumberOutOfRangeIsFatal) {
    // The limit itself, 2^21, is already out of range. NaN must be rejected by the same check,
    // although comparisons with it are false.
    EXPECT_EXIT(MathRoundI(2'097'152.0f), testing::ExitedWithCode(1), "SIGNED_LIMIT");
    EXPECT_EXIT(MathFloorU(-0.25f), testing::ExitedWithCode(1), "Math.cpp");
    EXPECT_EXIT(MathRoundI(NAN), testing::ExitedWithCode(1), "SIGNED_LIMIT");
}

TEST(Math, ApproximationsAreReproducibleAndAccurate) {
    EXPECT_NEAR(MathFastRsqrt(1), 0.99612f, 1e-5);
    EXPECT_NEAR(MathFastSqrt(4), 2.0078f, 1e-4);
    EXPECT_NEAR(MathFastReciprocal(2), 0.49903f, 1e-5);
    // Reproducible means equal in every bit, so the bits are compared. They are 0x3F7F8041 here,
    // about 0.998.
    EXPECT_EQ(std::bit_cast<u32>(MathFastReciprocal(1)), 0x7F8040 + 0x7E800001 - 0x3F800000);
    EXPECT_EQ(std::bit_cast<u32>(MathFastSqrt(1)), 0x807FC0 + ((0x3F + 63) << 23));
    // Steps of about 1% cover many exponents and mantissas. The ratios make the tolerance relative
    // to the size of x.
    for (f32 x = 1e-6f; x < 1e6f; x *= 1.0101f) {
        ASSERT_NEAR(MathFastRsqrt(x) * std::sqrt(x), 1, 0.0042) << x;
        ASSERT_NEAR(MathFastSqrt(x) / std::sqrt(x), 1, 0.0042) << x;
        ASSERT_NEAR(MathFastReciprocal(x) * x, 1, 0.002) << x;
    }
}

TEST(Math, RectanglesExcludeTheirRightAndBottomEdges) {
    constexpr Rect rect = {1, 2, 3, 4};
    EXPECT_TRUE(rect.Contains({1, 2}));
    EXPECT_FALSE(rect.Contains({3, 2}));
    EXPECT_FALSE(rect.Contains({1, 4}));
}

TEST(Math, NormalizingKeepsZeroVectors) {
    Vec3 zero;
    EXPECT_FALSE(zero.Normalize());
    EXPECT_EQ(Vec3Normalize(zero), zero);
    // The square of 1e-30 underflows to 0 in an f32, so the length may come out as zero. The
    // result must only not be longer than 1.
    EXPECT_LE(Vec3LengthSq(Vec3Normalize({1e-30f, 0, 0})), 1);
    EXPECT_EQ(Vec3Normalize({0, 3, 0}), (Vec3{0, 1, 0}));
    EXPECT_EQ(Vec3Cross({1, 0, 0}, {0, 1, 0}), (Vec3{0, 0, 1}));
}

TEST(Math, CalculatesIntersectionsAndDistances) {
    f32 t1, t2;
    Vec3 circle{0, 0, 5};
    // With radius 5, the line enters at t = -2 and leaves at t = 3, both outside 0 to 1. Being
    // inside still counts as a hit.
    EXPECT_TRUE(MathSegmentCircleIntersect2d(circle, {-1, 0}, {2, 0}, &t1, &t2));    // the segment is inside the circle
    EXPECT_LT(t1, 0);
    EXPECT_GT(t2, 1);
    // The segment runs away from the circle, from x = 6 to 8. The endless line also goes backwards
    // and hits it.
    EXPECT_FALSE(MathSegmentCircleIntersect2d(circle, {6, 0}, {2, 0}, &t1, &t2));
    EXPECT_TRUE(MathLineCircleIntersect2d(circle, {6, 0}, {2, 0}, &t1, &t2));
    EXPECT_FALSE(MathLineCircleIntersect2d(circle, {0, 6}, {1, 0}, &t1, &t2));

    EXPECT_TRUE(MathSegmentsIntersect2d({0, 0}, {2, 2}, {0, 2}, {2, -2}));
    EXPECT_TRUE(MathSegmentsIntersect2d({0, 2}, {2, -2}, {0, 0}, {2, 2}));
    // The lines meet at (2, 2), but the second segment ends at (3, 1).
    EXPECT_FALSE(MathSegmentsIntersect2d({0, 0}, {2, 2}, {4, 0}, {-1, 1}));
    EXPECT_FALSE(MathSegmentsIntersect2d({0, 0}, {1, 0}, {0, 1}, {1, 0}));
    f32 s, t;
    ASSERT_TRUE(MathLineIntersect2d({0, 0}, {1, 0}, {3, -1}, {0, 2}, &s, &t));
    EXPECT_EQ(s, 3);
    EXPECT_EQ(t, 0.5f);

    // The nearest point is limited to the end (2, 0), so t is 1 and the square is 1 + 16.
    EXPECT_EQ(MathDistSqPointSegment2d({3, 4}, {0, 0}, {2, 0}, &t), 17);
    EXPECT_EQ(t, 1);
    EXPECT_EQ(MathDistSqPointSegment2d({3, 4}, {0, 0}, {0, 0}, &t), 25);
    EXPECT_EQ(t, 1);
    EXPECT_EQ(MathClosestPointOnSegment({1, 5, 0}, {0, 0, 0}, {4, 0, 0}), (Vec3{1, 0, 0}));

    Plane plane = MathPlaneFromPoints({0, 0, 2}, {1, 0, 2}, {0, 1, 2});
    // The direction of the normal is left open, so only its size is checked.
    EXPECT_EQ(std::fabs(plane.normal.z), 1);
    EXPECT_EQ(Vec3Dot(plane.normal, {5, 6, 2}) + plane.distance, 0);
}
