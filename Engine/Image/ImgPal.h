#pragma once
#include "Base/rtl/Types.h"

// A palette has 256 colours 0xAARRGGBB.

constexpr u32 IMG_PALETTE_SIZE = 256;

// The inverse of a palette: the index of the closest palette colour for each RGB 565 colour, then the index for
// transparent pixels.
constexpr u32 IMG_LOOKUP_TRANSPARENT = 0x10000;
constexpr u32 IMG_LOOKUP_SIZE = IMG_LOOKUP_TRANSPARENT + 1;
using ImgPalLookup = u8*;

ImgPalLookup ImgPalBuildInverse(const u32* palette);
void ImgPalFreeInverse(ImgPalLookup lookup);

bool ImgPalHasAlpha(const u32* palette);
