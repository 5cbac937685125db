#pragma once
#include "Engine/Image/ImgCalc.h"

struct ImgRect {
    u32 left = 0;
    u32 top = 0;
    u32 right = 0;  // exclusive, as bottom
    u32 bottom = 0;
    bool operator==(const ImgRect&) const = default;
};

// Copies a rectangle into an image and keeps all its levels true to level 0: what the smaller levels of the
// source cannot give exactly is built anew from the level above. All edges lie on blocks; sizes are powers of two.
// Null follows the last level of a source that has fewer than its size allows.
void ImgBltRect(u8* const* dstLevels, const u32* dstPalette, ImgFormat dstFormat, const ImgSize& dstPoint,
                const ImgSize& dstSize, const u32* dstPitches, const u8* const* srcLevels, const u32* srcPalette,
                ImgFormat srcFormat, const ImgRect& srcRect, const ImgSize& srcSize, const u32* srcPitches, u32 levels,
                u32 variant, u32* passes);

// Builds a rectangle of a level, given in blocks, from the level above.
void ImgBltRebuildRect(u8* const* levels, ImgFormat format, const ImgSize& size, const u32* pitches,
                       const ImgRect& blocks, u32 level);
