#pragma once
#include "Engine/Image/ImgCalc.h"

// Converts pixels between formats.

// Flags that modify a conversion. Their combination is called the variant.
constexpr u32 IMG_BLT_BLEND = 0x1;       // composite the source over the target, using the source's alpha
constexpr u32 IMG_BLT_COLOR_ONLY = 0x2;  // the target keeps its alpha
constexpr u32 IMG_BLT_ALPHA_ONLY = 0x4;  // the target keeps its colour

// The arguments of a blitter: a rectangle in the target and in the source. `dst` and `src` point to its first pixel or,
// in block formats, to its first block.
struct ImgBltArea {
    u8*        dst = nullptr;
    const u32* dstPalette = nullptr;
    const u8*  dstLookup = nullptr;  // the inverse of dstPalette (ImgPalBuildInverse)
    u32        dstPitch = 0;         // bytes from one row of pixels (or blocks) to the next
    const u8*  src = nullptr;
    const u32* srcPalette = nullptr;
    u32        srcPitch = 0;
    ImgSize    size;                 // in pixels
};

// A conversion that needs a single pass.
struct ImgBlitter {
    ImgFormat target;
    ImgFormat source;
    u32       variant;
    void (*Blit)(const ImgBltArea& area);
};

// Finds the blitter for a conversion, and sets `second` to null. If there is none, finds two blitters that convert by
// way of ARGB 8888.
void ImgBltFindRoute(ImgFormat target, ImgFormat source, u32 variant, bool palettesEqual, const ImgBlitter** first,
                     const ImgBlitter** second);

// Returns true if the conversion exists. Some formats can't be blended into, or can't have only their colour or only
// their alpha replaced. Call this before you convert to a format that was read from a file.
bool ImgBltHasRoute(ImgFormat target, ImgFormat source, u32 variant);

// A prepared conversion. It can be run any number of times, for areas up to the given size.
class ImgBltRoute {
public:
    ImgBltRoute(const u32* dstPalette, ImgFormat dstFormat, const u32* srcPalette, ImgFormat srcFormat, u32 variant,
                const ImgSize& size);
    ~ImgBltRoute();
    ImgBltRoute(const ImgBltRoute&) = delete;
    ImgBltRoute& operator=(const ImgBltRoute&) = delete;

    void Blit(u8* dst, u32 dstPitch, const u8* src, u32 srcPitch, const ImgSize& size) const;
    u32 PassCount() const { return m_second ? 2 : 1; }

private:
    const ImgBlitter* m_first = nullptr;
    const ImgBlitter* m_second = nullptr;
    const u32*        m_dstPalette = nullptr;
    const u32*        m_srcPalette = nullptr;
    u8*               m_lookup = nullptr;
    u8*               m_scratch = nullptr;
};

// Converts the first `levelCount` levels of an image. If the pitches are null, the rows have no gaps. `passCount` may
// be null. It becomes 2 if the conversion had to go through ARGB 8888, otherwise 1.
void ImgBltConvert(u8* const* dstLevels, const u32* dstPalette, ImgFormat dstFormat, const u32* dstPitches,
                   const u8* const* srcLevels, const u32* srcPalette, ImgFormat srcFormat, const u32* srcPitches,
                   const ImgSize& size, u32 levelCount, u32 variant, u32* passCount);
