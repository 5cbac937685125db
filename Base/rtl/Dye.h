#pragma once
#include "Base/rtl/Types.h"

#include <span>

struct DyeColor {
    u8 red, green, blue;
    bool operator==(const DyeColor&) const = default;
};
// Returns the average of the colours, with each channel rounded up.
DyeColor DyeMixColors(std::span<const DyeColor> colors);

// All values are between 0 and 1.
struct ColorRgb { f32 red, green, blue; };
struct ColorHsl { f32 hue, saturation, lightness; };
ColorRgb ColorHslToRgb(const ColorHsl& color);
ColorHsl ColorRgbToHsl(const ColorRgb& color);
