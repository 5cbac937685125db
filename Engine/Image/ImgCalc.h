#pragma once
#include "Engine/Image/ImgFmt.h"

// Calculates how many levels an image has and how many bytes each takes. Level 0 is the image itself. Each further
// level has half the width and height of the one before, but never less than one pixel.

// More than enough for any image that the client accepts: one that is 4,096 pixels wide has 13 levels.
constexpr u32 IMG_MAX_LEVELS = 16;

// Returns the number of levels that an image of this size can have. The longer side is rounded to the nearest power of
// two: 24 pixels allow as many levels as 32.
u32 ImgCalcMipLevels(const ImgSize& size);

ImgSize ImgCalcLevelSize(const ImgSize& size, u32 level);
size_t ImgCalcLevelBytes(ImgFormat format, const ImgSize& size, u32 level);
size_t ImgCalcLevelBytesBpp(u32 bitsPerPixel, const ImgSize& blockSize, const ImgSize& size, u32 level);

// Returns the bytes from one row of pixels (or blocks) to the next, if there are no gaps between the rows.
u32 ImgCalcPitch(ImgFormat format, u32 width);
void ImgCalcPitches(ImgFormat format, u32 width, u32 levelCount, u32* pitches);
