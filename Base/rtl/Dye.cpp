#include "Base/rtl/Dye.h"

#include <algorithm>

namespace {

// Not quite thirds: everybody who mixes colours must get the same ones.
constexpr f32 THIRD = 0.333333f;
constexpr f32 TWO_THIRDS = 0.666666f;

f32 ColorHueToChannel(f32 p, f32 q, f32 t) {
    if (t < 0)
        t += 1;
    else if (t > 1)
        t -= 1;
    f32 channel = 6 * t < 1   ? p + (q - p) * 6 * t
                  : 2 * t < 1 ? q
                  : 3 * t < 2 ? p + (q - p) * (TWO_THIRDS - t) * 6
                              : p;
    return std::clamp(channel, 0.0f, 1.0f);
}

}

DyeColor DyeMixColors(std::span<const DyeColor> colors) {
    ASSERT(!colors.empty());
    // The mean of each channel, rounded up.
    auto mix = [&](u8 DyeColor::*channel) {
        u32 missing = 0;
        for (const DyeColor& color : colors)
            missing += 255u - color.*channel;
        return u8(255 - missing / colors.size());
    };
    return {mix(&DyeColor::red), mix(&DyeColor::green), mix(&DyeColor::blue)};
}

ColorRgb ColorHslToRgb(const ColorHsl& color) {
    auto [hue, saturation, lightness] = color;
    if (saturation == 0)
        return {lightness, lightness, lightness};
    f32 q = lightness >= 0.5f ? lightness + saturation - lightness * saturation : lightness * (1 + saturation);
    f32 p = 2 * lightness - q;
    return {ColorHueToChannel(p, q, hue + THIRD), ColorHueToChannel(p, q, hue), ColorHueToChannel(p, q, hue - THIRD)};
}

ColorHsl ColorRgbToHsl(const ColorRgb& color) {
    auto [red, green, blue] = color;
    f32 most = std::max({red, green, blue}), least = std::min({red, green, blue});
    f32 lightness = (most + least) / 2;
    if (most == least)
        return {0, 0, lightness};
    f32 range = most - least;
    f32 saturation = range / (lightness >= 0.5f ? 2 - most - least : most + least);
    auto distance = [&](f32 channel) { return ((most - channel) / 6 + range / 2) / range; };
    f32 hue = red == most     ? distance(blue) - distance(green)
              : green == most ? THIRD + distance(red) - distance(blue)
                              : TWO_THIRDS + distance(green) - distance(red);
    if (hue < 0)
        hue += 1;
    else if (hue > 1)
        hue -= 1;
    return {hue, saturation, lightness};
}
