#pragma once
#include "Engine/Image/ImgCalc.h"

// Generates the levels from `firstLevel` up to, but not including, `endLevel`, each from the level before it. A pixel
// becomes the average of up to 2 x 2 pixels, whose colours are weighted by their alpha. The sides of all levels must be
// even or 1. If `pitches` is null, the rows have no gaps.
void ImgMipGenerate(u8* const* levels, ImgFormat format, const ImgSize& size, const u32* pitches, u32 firstLevel,
                    u32 endLevel);
// Returns false for formats whose values can't be averaged: floating-point numbers, palette indices, offsets and
// normals.
bool ImgMipIsPossible(ImgFormat format);
