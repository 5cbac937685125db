#pragma once
#include "Engine/Frame/FrText.h"

#include <span>

// The fonts and text styles of the user interface, for FontRegister and TextStyleRegister.

constexpr u32 ConstFontCount = 120;
constexpr u32 ConstFontRanges = 13;
struct ConstFontRecord {
    u32       language;
    u32       level;                                // size of the text, 0 to 2
    u32       fontId;
    u32       effects;
    FontSizes sizes;
    const char16_t* faces[ConstFontRanges];         // a font file for each range, or null
};
const ConstFontRecord& ConstFontGet(u32 index);
std::span<const FontRange, ConstFontRanges> ConstFontGetGlyphRanges();

// Font files exist in these heights, in pixels. For sizes in between, the next smaller file is used.
constexpr u32 ConstFontHeights[] = {12, 14, 16, 18, 21, 24, 28, 33, 52};
constexpr u32 ConstFontEuropeanRanges = 5;          // the other ranges only exist in the smallest height
u32 ConstFontGetFile(u32 heightIndex, u32 range);

constexpr u32 ConstTxtStyleCount = 15;
const TextStyle& ConstTxtStyleGet(u32 style);
