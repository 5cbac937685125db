#include "Base/rtl/Dye.h"

#include <algorithm>

namespace {

// Not exactly thirds. Don't change the values, because all clients have to calculate the same colours.
constexpr f32 THIRD = 0.333333f;
constexpr f32 TWO_THIRDS = 0.666666f;

// Returns a colour channel between `low` and `high`. `hue` is measured from where the channel begins to rise. It rises
// for a sixth of the colour circle, stays high for a third, falls for a sixth, and stays low for the rest.
f32 ColorHueToChannel(f32 low, f32 high, f32 hue) {
    if (hue < 0)
        hue += 1;
    else if (hue > 1)
        hue -= 1;
    f32 channel = low;
    if (6 * hue < 1)                                            // it rises
        channel = low + (high - low) * 6 * hue;
    else if (2 * hue < 1)                                       // it stays high
        channel = high;
    else if (3 * hue < 2)                                       // it falls
        channel = low + (high - low) * (TWO_THIRDS - hue) * 6;
    return std::clamp(channel, 0.0f, 1.0f);
}

}

DyeColor DyeMixColors(std::span<const DyeColor> colors) {
    ASSERT(!colors.empty());
    auto mixChannel = [&](u8 DyeColor::*channel) {
        u32 complementSum = 0;
        for (const DyeColor& color : colors)
            complementSum += 255u - color.*channel;
        return u8(255 - complementSum / colors.size());
    };
    return {mixChannel(&DyeColor::red), mixChannel(&DyeColor::green), mixChannel(&DyeColor::blue)};
}

ColorRgb ColorHslToRgb(const ColorHsl& color) {
    auto [hue, saturation, lightness] = color;
    if (saturation == 0)
        return {lightness, lightness, lightness};
    f32 high = lightness >= 0.5f ? lightness + saturation - lightness * saturation : lightness * (1 + saturation);
    f32 low = 2 * lightness - high;
    return {ColorHueToChannel(low, high, hue + THIRD), ColorHueToChannel(low, high, hue),
            ColorHueToChannel(low, high, hue - THIRD)};
}

ColorHsl ColorRgbToHsl(const ColorRgb& color) {
    auto [red, green, blue] = color;
    f32 maxChannel = std::max({red, green, blue}), minChannel = std::min({red, green, blue});
    f32 lightness = (maxChannel + minChannel) / 2;
    if (maxChannel == minChannel)
        return {0, 0, lightness};
    f32 range = maxChannel - minChannel;
    f32 saturation = range / (lightness >= 0.5f ? 2 - maxChannel - minChannel : maxChannel + minChannel);

    // The hue starts from the largest channel: red is 0, green a third and blue two thirds. `range / 2` cancels out in
    // the differences below, and only affects how they are rounded. Don't remove it, because all clients have to
    // calculate the same colours.
    auto distanceFromMax = [&](f32 channel) { return ((maxChannel - channel) / 6 + range / 2) / range; };
    f32 hue;
    if (red == maxChannel)
        hue = distanceFromMax(blue) - distanceFromMax(green);
    else if (green == maxChannel)
        hue = THIRD + distanceFromMax(red) - distanceFromMax(blue);
    else
        hue = TWO_THIRDS + distanceFromMax(green) - distanceFromMax(red);
    if (hue < 0)
        hue += 1;
    else if (hue > 1)
        hue -= 1;
    return {hue, saturation, lightness};
}
