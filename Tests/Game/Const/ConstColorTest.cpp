#include "Game/Const/ConstColor.h"

#include <gtest/gtest.h>

static void ExpectNear(const ColorTransform& actual, const ColorTransform& expected, const char* source) {
    EXPECT_NEAR(actual.brightness, expected.brightness, 1e-5) << source;
    EXPECT_NEAR(actual.contrast, expected.contrast, 1e-5) << source;
    EXPECT_NEAR(actual.hue, expected.hue, 1e-5) << source;
    EXPECT_NEAR(actual.saturation, expected.saturation, 1e-5) << source;
    EXPECT_NEAR(actual.lightness, expected.lightness, 1e-5) << source;
}

TEST(ConstColor, ConvertsEveryColorFormatToColorTransform) {
    ExpectNear(ConstItemColorTransform(57400, 0, 0), {0, 1, 0, 0.99987f, 1}, "packed");
    ExpectNear(ConstColorTabardByteTransform(0x3F), {0.7f, 1, 0.96f, 1, 0.5f}, "cape");
    ExpectNear(ConstColorFromDyeBytes({{0, 128, 128, 64, 128}}), {-0.50196f, 2, 3.141593f, 1, 1}, "dye");
    ExpectNear(ConstColorGadgetAdjust(0xCE, 10, 0xF6), {0, 1, 3.141593f, 1.1f, 0.9f}, "gadget");
}

TEST(ConstColor, DyedColorsMatchTheirNames) {
    constexpr u32 blue = 2, red = 5;
    const Color32 dyedColor = ConstColorDyeBytesToRgb(ConstItemGetDyeColor(0, blue));
    EXPECT_GT(dyedColor.b, 2 * dyedColor.g);
    EXPECT_GT(dyedColor.g, dyedColor.r);
    const f32 mixedHue = ConstItemColorDyeTransform(blue | red << 4, 0).hue / TURN;
    EXPECT_TRUE(mixedHue > 0.7f && mixedHue < 0.95f) << mixedHue << " of a turn isn't purple";
}

// Servers send the dyes of items, so they can contain anything.
TEST(ConstColor, InvalidDyesLeaveColorsUnchanged) {
    for (u32 dyes : {0u, 14u, 15u, 0xE0u, 0xFFu, 0xFFFFFFFFu})
        EXPECT_EQ(ConstItemColorTransform(dyes, ITEM_IS_DYED, 99), ColorTransform()) << dyes;
    EXPECT_NE(ConstItemColorTransform(0x21, ITEM_IS_DYED, 0), ColorTransform());
}
