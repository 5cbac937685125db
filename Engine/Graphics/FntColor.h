#pragma once
#include "Engine/Graphics/GrTypes.h"

// Converts the coverage of glyphs into coloured pixels, with up to one effect such as a shadow behind the glyph.

enum FontEffects : u32 {
    FONT_BOLD = 0x1,
    FONT_HOTKEY = 0x2,
    FONT_INVERSE = 0x4,
    FONT_OUTLINE = 0x8,
    FONT_SHADOW = 0x10,
    FONT_SHADOW_INVERSE = 0x20,
    FONT_SHADOW_SOFT = 0x40,
    FONT_STRIKEOUT = 0x80,
    FONT_UNDERLINE = 0x100,
    FONT_GLYPH_EFFECTS = 0x7D,                    // those that FontConvert draws
};

// Coverage up to `alphaFrom` is transparent, and coverage from `alphaTo` on is opaque. From `colorFrom` to `colorTo`
// the colour becomes brighter.
struct FntThresholds { u8 alphaFrom = 0, alphaTo = 255, colorFrom = 255, colorTo = 255; };

// The pixel values for all levels of coverage. Row 0 is for the glyph alone. Rows 1 to 16 are for the glyph over a
// black shadow or outline of increasing strength.
using FntColorRows = u32[17][256];
const FntColorRows& FntColorGetTable(ImgFormat format, GrColor color, const FntThresholds& thresholds);

// Converts all levels of a coverage image and writes them to a texture's levels, starting at `point`. The texture has 2
// or 4 bytes per pixel.
void FontConvert(u8* const* target, const GrPointU& point, u32 targetWidth, const u8* const* source,
                 const ImgSize& size, u32 levelCount, u32 effects, const FntColorRows& colors, u32 pixelBytes);
