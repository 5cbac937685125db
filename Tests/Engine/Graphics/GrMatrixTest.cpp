/*
 * Tests the 3 x 4 matrices, in which each row holds three factors and a translation in the fourth
 * column. Matrices are built with Rows, so that GrMatrixSetRows also derives the flags that tell
 * other functions about rotation and scale. Expected results are written as rows too, or come from
 * a second way to compute the same matrix.
 */
#include "Base/rtl/Random.h"
#include "Engine/Graphics/GrMatrix.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

GrMatrix34 Rows(const GrRow& a, const GrRow& b, const GrRow& c) {
    GrMatrix34 m;
    GrMatrixSetRows(m, a, b, c);
    return m;
}

void ExpectNear(const GrMatrix34& a, const GrMatrix34& b, f32 tolerance = 1e-5f) {
    for (int r = 0; r < 3; ++r)
        for (int c = 0; c < 4; ++c)
            EXPECT_NEAR(a.m[r][c], b.m[r][c], tolerance) << r << "," << c;
}

// Returns a matrix that rotates by 30 degrees about z, scales and translates.
GrMatrix34 MakePlacement(f32 scale) {
    f32 c = std::cos(0.5235988f) * scale, s = std::sin(0.5235988f) * scale;
    return Rows({c, -s, 0, 4}, {s, c, 0, -2}, {0, 0, scale, 7});
}

}  // namespace

TEST(GrMatrix, SetRowsDetectsRotationAndScale) {
    struct { f32 x, y, z, shear; u32 flags; } cases[] = {
        {1, 1, 1, 0, 0}, {2, 2, 2, 0, 2}, {2, 1, 1, 0, 6}, {1.004f, 1.004f, 1.004f, 0, 0}, {1, 1, 1, 0.01f, 1},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Rows({c.x, c.shear, 0, 9}, {0, c.y, 0, 9}, {0, 0, c.z, 9}).flags, c.flags) << c.x << " " << c.y;
}

TEST(GrMatrix, ProductAppliesSecondMatrixFirst) {
    GrMatrix34 turn = Rows({0, -1, 0, 0}, {1, 0, 0, 0}, {0, 0, 1, 0}),
               move = Rows({1, 0, 0, 5}, {0, 1, 0, 0}, {0, 0, 1, 0});
    GrMatrix34 product;
    // The point {1, 0, 0} moves to {6, 0, 0} and then turns to {0, 6, 0}. The opposite order would
    // give {5, 1, 0}.
    Vec3 p = GrMatrixMultiply(product, turn, move).TransformPoint({1, 0, 0});
    EXPECT_FLOAT_EQ(p.x, 0);
    EXPECT_FLOAT_EQ(p.y, 6);

    GrMatrix34 same;
    // Translating after the fact has to match a product with the translation on the right, so the
    // step of 5 along x is turned as well and ends up along y.
    GrMatrixTranslate(same, turn, {5, 0, 0});
    ExpectNear(same, product);
    GrMatrixPreMultiplyRows(same, turn.m[0], turn.m[1], turn.m[2], turn.flags, move);
    ExpectNear(same, product);
}

TEST(GrMatrix, InvertsTransformsButNotReflections) {
    // The rotation has the same scale on each axis, which lets GrMatrixInvertOrthogonal give the
    // same result as the general inverse.
    GrMatrix34 m = MakePlacement(2), general = m, orthogonal = m, identity, product;
    GrMatrixInvert(general);
    GrMatrixInvertOrthogonal(orthogonal);
    ExpectNear(general, orthogonal);
    GrMatrixIdentity(identity);
    ExpectNear(GrMatrixMultiply(product, general, m), identity);

    // This mirror maps x to 3 - x and is its own inverse. The expected result is nevertheless a
    // value-initialised matrix, not the mirror.
    GrMatrix34 mirror = Rows({-1, 0, 0, 3}, {0, 1, 0, 0}, {0, 0, 1, 0});
    GrMatrixInvert(mirror);
    ExpectNear(mirror, GrMatrix34{});
}

TEST(GrMatrix, StripRemovesOnlyTheGivenParts) {
    GrMatrix34 m = MakePlacement(3);
    GrMatrixStrip(m, GR_STRIP_SCALE);
    // The translation stays at 4, -2, 7 although the scale of 3 is removed. The wide tolerance
    // leaves room for an approximate length.
    ExpectNear(m, Rows({0.8660254f, -0.5f, 0, 4}, {0.5f, 0.8660254f, 0, -2}, {0, 0, 1, 7}), 0.01f);
    EXPECT_EQ(m.flags, GR_MATRIX_ROTATED);

    m = MakePlacement(3);
    GrMatrixStrip(m, GR_STRIP_ROTATION | GR_STRIP_TRANSLATION);
    ExpectNear(m, Rows({3, 0, 0, 0}, {0, 3, 0, 0}, {0, 0, 3, 0}), 0.02f);
    EXPECT_EQ(m.flags, GR_MATRIX_SCALED);
    EXPECT_NEAR(GrMatrixGetMaxScale(m), 3, 0.02f);
}

// If the result were too small, an item in a stretched arm would disappear before it has left the screen.
TEST(GrMatrix, MaxScaleIsAnUpperBound) {
    CRandomLcg random(1);
    const auto randomBetween = [&](f32 low, f32 high) { return low + (high - low) * random.NextFloat(); };
    // The old value is copied because m is both a factor and the destination. The new step goes on
    // the right, so it acts before the earlier ones, like a child bone.
    const auto append = [](GrMatrix34& m, const GrMatrix34& next) { GrMatrixMultiply(m, GrMatrix34(m), next); };
    for (u32 bones : {1, 2, 3})
        for (u32 i = 0; i < 100; ++i) {
            GrMatrix34 m;
            GrMatrixIdentity(m);
            for (u32 k = 0; k < bones; ++k) {
                const f32 a = randomBetween(0, 6), b = randomBetween(0, 6);
                append(m, Rows({std::cos(a), std::sin(a), 0, 0}, {-std::sin(a), std::cos(a), 0, 0}, {0, 0, 1, 0}));
                append(m, Rows({1, 0, 0, 0}, {0, std::cos(b), std::sin(b), 0}, {0, -std::sin(b), std::cos(b), 0}));
                append(m, Rows({randomBetween(0.5f, 2), 0, 0, 0}, {0, randomBetween(0.5f, 2), 0, 0},
                               {0, 0, randomBetween(0.5f, 2), 0}));
            }
            f32 maximum = 0;
            for (u32 k = 0; k < 500; ++k) {
                const Vec3 v = Vec3Normalize({randomBetween(-1, 1), randomBetween(-1, 1), randomBetween(-1, 1)});
                // The longest image of 500 random unit vectors is an estimate that can fall
                // slightly short of the true maximum.
                maximum = std::max(maximum, Vec3Length(m.TransformVector(v)));
            }
            EXPECT_GT(GrMatrixGetMaxScale(m), maximum * 0.99f);
            // One bone scales along perpendicular axes and then rotates, so a close bound is
            // expected. Scales between the rotations of several bones cause shear, and there the
            // bound may be up to 1.6 times the estimate.
            EXPECT_LT(GrMatrixGetMaxScale(m), maximum * (bones == 1 ? 1.1f : 1.6f));
        }
}

TEST(GrMatrix, LookDirectionMovesTheCameraToTheOrigin) {
    GrMatrix34 m;
    GrMatrixLookDirection(m, {1, 2, 3}, {0, 1, 0}, {0, 0, 1});
    // The rows give 1 - x, z - 3 and y - 2, so the eye goes to the origin and depth grows along
    // the view direction: {1, 12, 3} becomes {0, 0, 10}.
    ExpectNear(m, Rows({-1, 0, 0, 1}, {0, 0, 1, -3}, {0, 1, 0, -2}));
}
