/*
 * Checks character arithmetic with tables of inputs and expected results: levels reached with
 * experience, prices of skills, and a CharPool whose value changes over time within limits. The
 * pool cases each build a new CharPool, so no value, rate or maximum passes from one case to the
 * next.
 */
#include "Game/Client/CharData.h"

#include <gtest/gtest.h>

#include <cmath>

TEST(CharData, ConvertsExperienceToLevelsAndBack) {
    // Later levels take 15,000 each, so 182,600 gives 22 and 197,600 gives 23. The largest u32
    // gives 22 + (4,294,967,295 - 182,600) / 15,000 = 286,340, which must not overflow.
    struct { u32 experience, level; } cases[] = {{0, 0},        {1'999, 0},     {2'000, 1},     {182'599, 21},
                                                 {182'600, 22}, {197'599, 22},  {197'600, 23}, {~0u, 286'340}};
    for (const auto& c : cases)
        EXPECT_EQ(CharDataGetLevel(c.experience), c.level) << c.experience;
    for (u32 level = 0; level < 40; ++level)
        EXPECT_EQ(CharDataGetLevel(CharDataGetLevelStart(level)), level);
}

TEST(CharData, SkillsBecomeMoreExpensiveUntilThe21st) {
    constexpr struct { u32 boughtCount, price; } cases[] = {{0, 50}, {1, 60}, {19, 900}, {20, 1000}, {21, 1000}};
    for (const auto& [boughtCount, price] : cases)
        EXPECT_EQ(CharCliGetSkillPrice(boughtCount), price) << boughtCount;
}

TEST(CharPool, ChangesAtAConstantRateWithinItsLimits) {
    // Rates count per second and times in milliseconds: 50 + 10 * 1 = 60. A value already below
    // zero falls no further, but a positive rate still raises it.
    struct { u32 maximum; f32 value, rate; u32 time; f32 expected; } cases[] = {
        {100, 50, 10, 1'000, 60}, {100, 50, 10, 10'000, 100}, {100, 50, -10, 10'000, 0}, {100, -5, -1, 1'000, -5},
        {100, -5, 1, 1'000, -4},
        {100, 50, 10, ~0u - 1'000, 50},             // the clock was set back
    };
    for (const auto& c : cases) {
        CharPool pool;
        pool.SetMaximum(0, c.maximum, false);
        pool.SetValue(0, c.value);
        pool.SetRate(0, c.rate);
        EXPECT_FLOAT_EQ(pool.ValueAt(c.time), c.expected) << "from " << c.value << " at rate " << c.rate;
    }
}

TEST(CharPool, KeepsTheMissingAmountWhenTheMaximumChanges) {
    // 90 of 100 lacks 10, so a maximum of 120 gives 110.
    struct { f32 value; u32 oldMaximum, newMaximum; f32 expected; } cases[] = {
        {90, 100, 120, 110}, {100, 100, 150, 150}, {90, 100, 80, 70}};
    for (const auto& c : cases) {
        CharPool pool;
        pool.SetMaximum(0, c.oldMaximum, false);
        pool.SetValue(0, c.value);
        pool.SetMaximum(0, c.newMaximum, true);
        EXPECT_FLOAT_EQ(pool.ValueAt(0), c.expected) << c.value << " of " << c.oldMaximum;
    }
}
