#pragma once
#include "Engine/Frame/FrText.h"

#include <span>

// The fonts and text styles of the user interface, for FontRegister and TextStyleRegister.

constexpr u32 ConstFontCount = 120;
constexpr u32 ConstFontRanges = 13;
struct ConstFontRecord {
    u32       language;
    u32       level;
    u32       fontId;
    u32       effects;
    FontSizes sizes;
    const char16_t* faces[ConstFontRanges];         // a font file for each range, or null
};
const ConstFontRecord& ConstFontGet(u32 index);
std::span<const FontRange, ConstFontRanges> ConstFontGetGlyphRanges();

// Font files are drawn in these heights, in pixels. A size between two uses the smaller one.
constexpr u32 ConstFontHeights[] = {12, 14, 16, 18, 21, 24, 28, 33, 52};
constexpr u32 ConstFontEuropeanRanges = 5;          // the first ones; the others are there in the smallest height only
u32 ConstFontGetFile(u32 heightIndex, u32 range);

constexpr u32 ConstTxtStyleCount = 15;
const TextStyle& ConstTxtStyleGet(u32 style);
