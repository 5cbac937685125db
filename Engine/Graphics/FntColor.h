#pragma once
#include "Engine/Graphics/GrTypes.h"

// Colours glyph coverage with one effect under it.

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
    FONT_GLYPH_EFFECTS = 0x7D,                    // what the conversion draws
};

// Where coverage becomes visible and full, and between which coverages the colour turns brighter.
struct FntThresholds { u8 alphaFrom = 0, alphaTo = 255, colorFrom = 255, colorTo = 255; };

// Pixels by coverage: row 0 the plain glyph, rows 1 to 16 the glyph over a black effect of growing strength.
using FntColorRows = u32[17][256];
const FntColorRows& FntColorGetTable(ImgFormat format, GrColor color, const FntThresholds& thresholds);

// Converts all levels of a coverage picture into a texture's levels at a point. The texture has 2 or 4 bytes a pixel.
void FontConvert(u8* const* target, const GrPointU& point, u32 targetWidth, const u8* const* source,
                 const ImgSize& size, u32 levelCount, u32 effects, const FntColorRows& colors, u32 pixelBytes);
