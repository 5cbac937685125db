#pragma once
#include "Engine/Image/ImgCalc.h"

struct ImgRect {
    u32 left = 0;
    u32 top = 0;
    u32 right = 0;  // exclusive, like `bottom`
    u32 bottom = 0;
    bool operator==(const ImgRect&) const = default;
};

// Copies a rectangle into an image and updates all levels of the image to match level 0. In the smaller levels, the
// inner part is copied from the source as long as the pixels of both images line up. Everything else is generated from
// the level above. All edges must be at block boundaries, and all sizes must be powers of two. If the source has fewer
// levels than its size allows, its last level must be followed by null.
void ImgBltRect(u8* const* dstLevels, const u32* dstPalette, ImgFormat dstFormat, const ImgSize& dstPoint,
                const ImgSize& dstSize, const u32* dstPitches, const u8* const* srcLevels, const u32* srcPalette,
                ImgFormat srcFormat, const ImgRect& srcRect, const ImgSize& srcSize, const u32* srcPitches,
                u32 levelCount, u32 variant, u32* passCount);

// Generates a rectangle of a level from the level above. The rectangle is measured in blocks.
void ImgBltRebuildRect(u8* const* levels, ImgFormat format, const ImgSize& size, const u32* pitches,
                       const ImgRect& blocks, u32 level);
