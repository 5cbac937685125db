#pragma once
#include "Engine/Image/ImgFmt.h"

// How many levels an image has and how much room each takes. Level 0 is the image itself, each next level
// half as wide and half as high, never below one pixel.

// More than any image has that the client accepts.
constexpr u32 IMG_MAX_LEVELS = 16;

// A full chain has this many levels. A side of at least 1.5 times a power of two counts as the next one.
u32 ImgCalcMipLevels(const ImgSize& size);

ImgSize ImgCalcLevelSize(const ImgSize& size, u32 level);
size_t ImgCalcLevelBytes(ImgFormat format, const ImgSize& size, u32 level);
size_t ImgCalcLevelBytesBpp(u32 bitsPerPixel, const ImgSize& block, const ImgSize& size, u32 level);

// Bytes from one row of pixels (of blocks) to the next, for levels without gaps between the rows.
u32 ImgCalcPitch(ImgFormat format, u32 width);
void ImgCalcPitches(ImgFormat format, u32 width, u32 levels, u32* pitches);
