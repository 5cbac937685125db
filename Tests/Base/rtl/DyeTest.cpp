/*
 * Checks the mixing of dye colors, and that RGB colors survive a conversion to HSL and back.
 */
#include "Base/rtl/Dye.h"

#include <gtest/gtest.h>

TEST(Dye, MixedColorIsAverageRoundedUp) {
    const DyeColor colors[] = {{0, 0, 10}, {255, 0, 11}};
    // Each channel is rounded by itself: 255 / 2 = 127.5 gives 128, and 21 / 2 = 10.5 gives 11.
    EXPECT_EQ(DyeMixColors(colors), (DyeColor{128, 0, 11}));
    EXPECT_EQ(DyeMixColors({colors, 1}), colors[0]);
}

TEST(Dye, ConvertsBetweenRgbAndHsl) {
    ColorRgb red = ColorHslToRgb({0, 1, 0.5f});
    EXPECT_FLOAT_EQ(red.red, 1);
    EXPECT_NEAR(red.green, 0, 1e-5);
    ColorHsl white = ColorRgbToHsl({1, 1, 1});
    EXPECT_EQ(white.hue, 0);
    EXPECT_EQ(white.saturation, 0);
    EXPECT_EQ(white.lightness, 1);
    // Red, green and blue are each the largest channel once or more, as the hue formula depends on
    // which one is.
    for (ColorRgb color : {ColorRgb{0.1f, 0.7f, 0.3f}, {0.9f, 0.2f, 0.8f}, {0.4f, 0.5f, 0.9f}, {1, 0, 0.1f}}) {
        ColorRgb converted = ColorHslToRgb(ColorRgbToHsl(color));
        EXPECT_NEAR(converted.red, color.red, 1e-4);
        EXPECT_NEAR(converted.green, color.green, 1e-4);
        EXPECT_NEAR(converted.blue, color.blue, 1e-4);
    }
}
