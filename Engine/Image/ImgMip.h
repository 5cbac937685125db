#pragma once
#include "Engine/Image/ImgCalc.h"

// Builds the levels from first up to, not including, end, each from the level before it. Pixels are averaged
// two by two, colour weighted by alpha. Sides must be even or 1 all the way; null pitches mean rows without gaps.
void ImgMipGenerate(u8* const* levels, ImgFormat format, const ImgSize& size, const u32* pitches, u32 first, u32 end);
// There are none of numbers, palettes, bumps and normals.
bool ImgMipIsPossible(ImgFormat format);
