#pragma once
#include "Engine/Image/ImgCalc.h"

// Conversion of pixels from any format into any other.

// Bits of the variant of a conversion.
constexpr u32 IMG_BLT_BLEND = 0x1;       // composite the source over the target by the source's alpha
constexpr u32 IMG_BLT_COLOR_ONLY = 0x2;  // the target keeps its alpha
constexpr u32 IMG_BLT_ALPHA_ONLY = 0x4;  // the target keeps its colour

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

// Not every format can be blended into, or take colour and alpha apart. Formats that come from files are asked first.
bool ImgBltHasRoute(ImgFormat target, ImgFormat source, u32 variant);

// A conversion that is ready to run, any number of times, for areas of up to a given size.
class ImgBltRoute {
public:
    ImgBltRoute(const u32* dstPalette, ImgFormat dstFormat, const u32* srcPalette, ImgFormat srcFormat, u32 variant,
                const ImgSize& size);
    ~ImgBltRoute();
    ImgBltRoute(const ImgBltRoute&) = delete;
    ImgBltRoute& operator=(const ImgBltRoute&) = delete;

    void Blit(u8* dst, u32 dstPitch, const u8* src, u32 srcPitch, const ImgSize& size) const;
    u32 Passes() const { return m_second ? 2 : 1; }

private:
    const ImgBlitter* m_first = nullptr;
    const ImgBlitter* m_second = nullptr;
    const u32*        m_dstPalette = nullptr;
    const u32*        m_srcPalette = nullptr;
    u8*               m_lookup = nullptr;
    u8*               m_scratch = nullptr;
};

// Converts the first levels of an image. Null pitches mean rows without gaps. The pass count, when asked for,
// tells 2 for a conversion that had to go through ARGB 8888.
void ImgBltConvert(u8* const* dstLevels, const u32* dstPalette, ImgFormat dstFormat, const u32* dstPitches,
                   const u8* const* srcLevels, const u32* srcPalette, ImgFormat srcFormat, const u32* srcPitches,
                   const ImgSize& size, u32 levels, u32 variant, u32* passes);
