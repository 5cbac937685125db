/*
 * Chooses and runs the blitters that convert an image. A table indexed by target, source and
 * variant is filled on first use from the pixel and block blitters. ImgBltFindRoute takes a direct
 * entry or joins two by way of ARGB 8888. ImgBltRoute keeps that choice with the memory it needs,
 * and ImgBltConvert runs one route over the requested levels.
 */
#include "Engine/Image/ImgBlt.h"

#include "Base/rtl/Mem.h"
#include "Engine/Image/ImgBltKernels.h"
#include "Engine/Image/ImgPal.h"

#include <algorithm>
#include <memory>

namespace {

// The registry uses the variant as an index, so raise this before adding a blitter with a larger
// one.
constexpr u32 VARIANT_COUNT = 6;  // no blitter has a larger variant than BLEND | ALPHA_ONLY

struct Registry {
    const ImgBlitter* blitters[IMG_FORMAT_COUNT][IMG_FORMAT_COUNT][VARIANT_COUNT] = {};

    Registry() {
        for (const auto& table : {ImgBltPixelBlitters(), ImgBltBlockBlitters()}) {
            for (const ImgBlitter& blitter : table) {
                auto& slot = blitters[blitter.target][blitter.source][blitter.variant];
                // A second blitter for the same conversion would silently replace the first.
                ASSERT(!slot);
                slot = &blitter;
            }
        }
    }
};

const ImgBlitter* Find(ImgFormat target, ImgFormat source, u32 variant) {
    static const Registry registry;
    ASSERT(target < IMG_FORMAT_COUNT && source < IMG_FORMAT_COUNT);
    return variant < VARIANT_COUNT ? registry.blitters[target][source][variant] : nullptr;
}

}  // namespace

void ImgBltFindRoute(ImgFormat target, ImgFormat source, u32 variant, bool palettesEqual, const ImgBlitter** first,
                     const ImgBlitter** second) {
    // Between two different palettes, the indices can't be copied.
    const bool changesPalette = target == source && !palettesEqual && !(variant & IMG_BLT_BLEND);
    *first = changesPalette ? nullptr : Find(target, source, variant);
    *second = nullptr;
    // The first pass only unpacks the source. The variant goes to the second, which sees the real
    // target. DXT3 to DXT5, for example, has no block blitter, so it becomes DXT3 to ARGB 8888 to
    // DXT5.
    if (*first)
        return;
    *first = Find(IMG_ARGB_8888, source, 0);
    *second = Find(target, IMG_ARGB_8888, variant);
    ASSERT(*first && *second);
}

bool ImgBltHasRoute(ImgFormat target, ImgFormat source, u32 variant) {
    return Find(target, source, variant) || (Find(IMG_ARGB_8888, source, 0) && Find(target, IMG_ARGB_8888, variant));
}

void ImgBltConvert(u8* const* dstLevels, const u32* dstPalette, ImgFormat dstFormat, const u32* dstPitches,
                   const u8* const* srcLevels, const u32* srcPalette, ImgFormat srcFormat, const u32* srcPitches,
                   const ImgSize& size, u32 levelCount, u32 variant, u32* passCount) {
    ASSERT(levelCount <= IMG_MAX_LEVELS);
    // Sized for level 0, the largest, so the scratch memory fits the other levels too.
    const ImgBltRoute route(dstPalette, dstFormat, srcPalette, srcFormat, variant, size);
    for (u32 level = 0; level < levelCount; ++level) {
        ASSERT(dstLevels[level] && srcLevels[level]);
        const ImgSize levelSize = ImgCalcLevelSize(size, level);
        route.Blit(dstLevels[level], dstPitches ? dstPitches[level] : ImgCalcPitch(dstFormat, levelSize.width),
                   srcLevels[level], srcPitches ? srcPitches[level] : ImgCalcPitch(srcFormat, levelSize.width),
                   levelSize);
    }
    if (passCount)
        *passCount = route.PassCount();
}

ImgBltRoute::ImgBltRoute(const u32* dstPalette, ImgFormat dstFormat, const u32* srcPalette, ImgFormat srcFormat,
                         u32 variant, const ImgSize& size) {
    const bool dstHasPalette = ImgFmtGetFlags(dstFormat) & IMG_FMT_PALETTE;
    const bool srcHasPalette = ImgFmtGetFlags(srcFormat) & IMG_FMT_PALETTE;
    ASSERT(dstPalette || !dstHasPalette);
    ASSERT(srcPalette || !srcHasPalette);
    // Dropping a palette that its format doesn't use keeps it out of the comparison below, which
    // is by address, not content.
    m_dstPalette = dstHasPalette ? dstPalette : nullptr;
    m_srcPalette = srcHasPalette ? srcPalette : nullptr;
    ImgBltFindRoute(dstFormat, srcFormat, variant, m_dstPalette == m_srcPalette, &m_first, &m_second);
    // Copied indices need no inverse lookup. Colours that end up in a palette format do, including
    // blended ones.
    const bool isIndexCopy = !m_second && srcHasPalette && !(variant & IMG_BLT_BLEND);
    if (dstHasPalette && !isIndexCopy)
        m_lookup = ImgPalBuildInverse(dstPalette);
    // Starting with size_t avoids a 32-bit product: 32768 x 32768 pixels need 2^32 bytes, which
    // would wrap to 0.
    if (m_second)
        m_scratch = static_cast<u8*>(MemAlloc(size_t(4) * size.width * size.height));
}

ImgBltRoute::~ImgBltRoute() {
    if (m_lookup)
        ImgPalFreeInverse(m_lookup);
    MemFree(m_scratch);
}

void ImgBltRoute::Blit(u8* dst, u32 dstPitch, const u8* src, u32 srcPitch, const ImgSize& size) const {
    if (!m_second) {
        m_first->Blit({dst, m_dstPalette, m_lookup, dstPitch, src, m_srcPalette, srcPitch, size});
        return;
    }
    // The method is const but writes to m_scratch, so two threads can't run the same two-pass
    // route at once.
    const u32 scratchPitch = 4 * size.width;
    m_first->Blit({m_scratch, nullptr, nullptr, scratchPitch, src, m_srcPalette, srcPitch, size});
    m_second->Blit({dst, m_dstPalette, m_lookup, dstPitch, m_scratch, nullptr, scratchPitch, size});
}
