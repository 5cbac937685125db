/*
 * Tests how strongly an environment counts at a point, and how a mix of weighted environments is
 * cut down to two.
 */
#include "Engine/Env/EnvInt.h"

#include <gtest/gtest.h>

TEST(EnvRecord, WeightFallsTowardsBorder) {
    EnvRecord circle;
    circle.centre = {100, 0};
    circle.innerSquared = 10 * 10;
    circle.outerSquared = 20 * 20;
    EnvRecord sharp = circle;
    sharp.innerSquared = sharp.outerSquared;
    EnvRecord outline = circle;
    outline.outline = {{0, 0}, {100, 0}, {100, 100}, {0, 100}};
    EnvRecord sharpOutline = outline;
    sharpOutline.innerSquared = 0;
    // Between the radii, the weight is linear in the squared distance: 15 from the centre gives
    // (400 - 225) / (400 - 100). With an outline, the circle is ignored and the distance to the
    // nearest edge counts: 5 gives 25 / 100.
    const struct { const EnvRecord& record; Vec2 point; f32 weight; } cases[] = {
        {circle, {100, 5}, 1},     {circle, {100, 15}, 175.0f / 300}, {circle, {100, 20}, 0}, {circle, {100, 21}, 0},
        {sharp, {100, 20}, 1},     {sharp, {100, 21}, 0},             {outline, {50, 50}, 1}, {outline, {50, 5}, 0.25f},
        {outline, {50, -5}, 0},    {sharpOutline, {50, 5}, 1},
    };
    for (const auto& c : cases)
        EXPECT_FLOAT_EQ(c.record.Weight(c.point), c.weight) << c.point.x << "," << c.point.y;
}

TEST(EnvMix, KeepsTwoStrongestEnvironments) {
    EnvMix mix;
    const auto setWeights = [&](std::initializer_list<EnvWeight> weights) {
        mix.Clear();
        for (const EnvWeight& entry : weights)
            mix.Add(entry.index, entry.weight);
        return mix.KeepStrongest();
    };
    // The two default entries add up to 0.3, which beats the 0.2 of environment 0. The result
    // tells whether the kept set differs from the previous one, which survives Clear but not
    // Invalidate.
    EXPECT_TRUE(setWeights({{0, 0.2f}, {1, 0.3f}, {ENV_DEFAULT, 0.2f}, {2, 0.1f}, {ENV_DEFAULT, 0.1f}}));
    ASSERT_EQ(mix.Weights().size(), 2u);
    EXPECT_FLOAT_EQ(mix.Weights()[0].weight + mix.Weights()[1].weight, 1);
    EXPECT_FALSE(setWeights({{ENV_DEFAULT, 0.4f}, {1, 0.6f}})) << "the same two";
    EXPECT_EQ(mix.Weights()[0].index, 1);
    EXPECT_TRUE(setWeights({{ENV_DEFAULT, 1}}));
    mix.Invalidate();
    EXPECT_TRUE(setWeights({{ENV_DEFAULT, 1}}));
}
