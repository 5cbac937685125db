#pragma once
#include "Engine/Image/ImgCalc.h"

// Conversion of pixels from any format into any other, whole images or rectangles of them.

// Bits of the variant of a conversion.
constexpr u32 IMG_BLT_BLEND = 0x1;       // composite the source over the target by the source's alpha
constexpr u32 IMG_BLT_COLOR_ONLY = 0x2;  // the target keeps its alpha
constexpr u32 IMG_BLT_ALPHA_ONLY = 0x4;  // the target keeps its colour

struct ImgRect {
    u32 left = 0;
    u32 top = 0;
    u32 right = 0;  // exclusive, as bottom
    u32 bottom = 0;
    bool operator==(const ImgRect&) const = default;
};

// What one blitter works on: a rectangle in each image, given by its first pixel (or block).
struct ImgBltArea {
    u8*        dst = nullptr;
    const u32* dstPalette = nullptr;
    const u8*  dstLookup = nullptr;  // the inverse of dstPalette (ImgPalBuildInverse)
    u32        dstPitch = 0;         // bytes to the next row of pixels (of blocks)
    const u8*  src = nullptr;
    const u32* srcPalette = nullptr;
    u32        srcPitch = 0;
    ImgSize    size;                 // in pixels
};

// One conversion that is done in a single pass.
struct ImgBlitter {
    ImgFormat target;
    ImgFormat source;
    u32       variant;
    void (*Blit)(const ImgBltArea& area);
};

// The blitter for a conversion, or the two that do it by way of ARGB 8888 (second is null otherwise).
void ImgBltFindRoute(ImgFormat target, ImgFormat source, u32 variant, bool palettesEqual, const ImgBlitter** first,
                     const ImgBlitter** second);

// Converts the first levels of an image. Null pitches mean rows without gaps. The pass count, when asked for,
// tells 2 for a conversion that had to go through ARGB 8888.
void ImgBltConvert(u8* const* dstLevels, const u32* dstPalette, ImgFormat dstFormat, const u32* dstPitches,
                   const u8* const* srcLevels, const u32* srcPalette, ImgFormat srcFormat, const u32* srcPitches,
                   const ImgSize& size, u32 levels, u32 variant, u32* passes);

// Copies a rectangle into an image and keeps all its levels true to level 0: what the smaller levels of the
// source cannot give exactly is built anew from the level above. All edges lie on blocks; sizes are powers of two.
void ImgBltRect(u8* const* dstLevels, const u32* dstPalette, ImgFormat dstFormat, const ImgSize& dstPoint,
                const ImgSize& dstSize, const u32* dstPitches, const u8* const* srcLevels, const u32* srcPalette,
                ImgFormat srcFormat, const ImgRect& srcRect, const ImgSize& srcSize, const u32* srcPitches, u32 levels,
                u32 variant, u32* passes);

// Builds a rectangle of a level, given in blocks, from the level above.
void ImgBltRebuildRect(u8* const* levels, ImgFormat format, const ImgSize& size, const u32* pitches,
                       const ImgRect& blocks, u32 level);
