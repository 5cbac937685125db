#pragma once
#include "Engine/Frame/FrText.h"

#include <span>

// The fonts and text styles of the user interface, for FontRegister and TextStyleRegister.

// The files with the characters of the first range, by height in pixels. Sizes between them share the next smaller one.
enum ConstFontFile : u32 { ConstFontFile12 = 123'023, ConstFontFile14 = 920'001, ConstFontFile16, ConstFontFile24,
                           ConstFontFile52 };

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

constexpr u32 ConstTxtStyleCount = 15;
const TextStyle& ConstTxtStyleGet(u32 style);
