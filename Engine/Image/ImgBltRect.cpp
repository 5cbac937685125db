#include "Engine/Image/ImgBltRect.h"

#include "Engine/Image/ImgBlt.h"
#include "Engine/Image/ImgMip.h"

#include <algorithm>
#include <bit>

namespace {

// The start of a rectangle on one axis, in blocks of the current level. If it is odd, halving it for the next level
// leaves a fraction of a block.
struct Start {
    u32 whole = 0;
    u32 numerator = 0;
    u32 denominator = 1;

    void Halve() {
        if (whole & 1)
            numerator += denominator;
        if (numerator != 0)
            denominator *= 2;
        whole >>= 1;
    }
    // The inner block: the first whole block that doesn't begin before the start.
    u32 Inner() const { return whole + (numerator != 0); }
    // The distance from the start to the inner block, as a numerator over `denominator`. It is 0 if the start is at the
    // edge of a block.
    u64 Gap() const { return numerator ? denominator - numerator : 0; }
};

// The copied rectangle along one axis. Positions are in blocks of each image.
struct Axis {
    Start dst, src;
    u32   dstShift, srcShift;  // log2 of the block sides
    u32   innerEnd;            // in the target, rounded down
    u32   outerEnd;            // in the target, rounded up

    u32 dstInner = 0;
    u32 srcInner = 0;

    // Finds the blocks where copying starts on this level. On smaller levels, the rectangle can start within a block.
    // Copying then starts at the inner block, the first whole one of the rectangle. If the images have blocks of
    // different sizes, the small blocks before the first whole large block are skipped, so that both images start at
    // the same position.
    void FindInner() {
        dstInner = dst.Inner();
        srcInner = src.Inner();
        const u64 commonDenominator = u64(dst.denominator) * src.denominator;
        const u64 dstGap = dst.Gap() * src.denominator;     // in target blocks, over the common denominator
        const u64 srcGap = src.Gap() * dst.denominator;     // in source blocks
        if (srcShift < dstShift)
            srcInner += CountSkippedBlocks(dstGap, srcGap, dstShift - srcShift, commonDenominator);
        else if (dstShift < srcShift)
            dstInner += CountSkippedBlocks(srcGap, dstGap, srcShift - dstShift, commonDenominator);
    }

    // Returns how many whole small blocks are between the start of the rectangle and the first whole large block. Each
    // gap is the distance from the start to the first whole block of that size, measured in blocks of that size and
    // multiplied by `denominator`. Example: if a large block is as wide as four small ones, and the first whole one
    // begins after half a large block, the result is 2.
    static u32 CountSkippedBlocks(u64 largeGap, u64 smallGap, u32 sizeRatioLog2, u64 denominator) {
        return static_cast<u32>(((largeGap << sizeRatioLog2) - smallGap) / denominator);
    }

    void Halve() {
        dst.Halve();
        src.Halve();
        innerEnd >>= 1;
        outerEnd = (outerEnd + 1) >> 1;
    }

    // Returns true if the blocks of both images still line up: if both rectangles start at the same position within the
    // smaller block.
    bool IsInPhase() const {
        const u64 commonDenominator = u64(dst.denominator) * src.denominator;
        const u64 dstFraction = u64(dst.numerator) * src.denominator;
        const u64 srcFraction = u64(src.numerator) * dst.denominator;
        const u32 smallerShift = std::min(dstShift, srcShift);
        return (dstFraction << (dstShift - smallerShift)) % commonDenominator ==
               (srcFraction << (srcShift - smallerShift)) % commonDenominator;
    }
};

u32 Log2(u32 powerOfTwo) {
    return static_cast<u32>(std::countr_zero(powerOfTwo));
}

bool IsAligned(const ImgRect& rect, const ImgSize& block) {
    return (rect.left | rect.right) % block.width == 0 && (rect.top | rect.bottom) % block.height == 0;
}

void CheckImage(const ImgSize& size, const ImgSize& block) {
    ASSERT(std::has_single_bit(size.width) && std::has_single_bit(size.height));
    ASSERT(size.width % block.width == 0 && size.height % block.height == 0);
}

u32 BlockBytes(ImgFormat format) {
    const ImgSize block = ImgFmtGetBlockSize(format);
    return block.width * block.height * ImgFmtGetBitsPerPixel(format) / 8;
}

}  // namespace

void ImgBltRect(u8* const* dstLevels, const u32* dstPalette, ImgFormat dstFormat, const ImgSize& dstPoint,
                const ImgSize& dstSize, const u32* dstPitches, const u8* const* srcLevels, const u32* srcPalette,
                ImgFormat srcFormat, const ImgRect& srcRect, const ImgSize& srcSize, const u32* srcPitches,
                u32 levelCount, u32 variant, u32* passCount) {
    const ImgSize dstBlock = ImgFmtGetBlockSize(dstFormat);
    const ImgSize srcBlock = ImgFmtGetBlockSize(srcFormat);
    CheckImage(dstSize, dstBlock);
    CheckImage(srcSize, srcBlock);
    ASSERT(dstPoint.width <= dstSize.width && dstPoint.height <= dstSize.height);
    ASSERT(srcRect.left <= srcRect.right && srcRect.right <= srcSize.width);
    ASSERT(srcRect.top <= srcRect.bottom && srcRect.bottom <= srcSize.height);
    ASSERT(!(variant & IMG_BLT_COLOR_ONLY) || !(variant & IMG_BLT_ALPHA_ONLY));
    ASSERT(!(variant & IMG_BLT_ALPHA_ONLY) || (ImgFmtGetFlags(dstFormat) & IMG_FMT_COLOR));
    ASSERT(levelCount >= 1 && levelCount <= IMG_MAX_LEVELS);

    const ImgRect dstRect = {
        dstPoint.width, dstPoint.height,
        dstPoint.width + std::min(srcRect.right - srcRect.left, dstSize.width - dstPoint.width),
        dstPoint.height + std::min(srcRect.bottom - srcRect.top, dstSize.height - dstPoint.height)};
    ASSERT(dstRect.left < dstRect.right && dstRect.top < dstRect.bottom);
    ASSERT(IsAligned(dstRect, dstBlock));
    ASSERT(IsAligned(srcRect, srcBlock));

    const ImgBltRoute route(dstPalette, dstFormat, srcPalette, srcFormat, variant,
                            {dstRect.right - dstRect.left, dstRect.bottom - dstRect.top});
    if (passCount)
        *passCount = route.PassCount();

    u32 defaultDstPitches[IMG_MAX_LEVELS];
    u32 defaultSrcPitches[IMG_MAX_LEVELS];
    if (!dstPitches) {
        ImgCalcPitches(dstFormat, dstSize.width, levelCount, defaultDstPitches);
        dstPitches = defaultDstPitches;
    }
    if (!srcPitches) {
        ImgCalcPitches(srcFormat, srcSize.width, levelCount, defaultSrcPitches);
        srcPitches = defaultSrcPitches;
    }

    Axis x{{dstRect.left / dstBlock.width}, {srcRect.left / srcBlock.width}, Log2(dstBlock.width), Log2(srcBlock.width),
           dstRect.right / dstBlock.width, dstRect.right / dstBlock.width};
    Axis y{{dstRect.top / dstBlock.height}, {srcRect.top / srcBlock.height}, Log2(dstBlock.height),
           Log2(srcBlock.height), dstRect.bottom / dstBlock.height, dstRect.bottom / dstBlock.height};

    const auto rebuildRect = [&](const ImgRect& blocks, u32 level) {
        if (blocks.left < blocks.right && blocks.top < blocks.bottom)
            ImgBltRebuildRect(dstLevels, dstFormat, dstSize, dstPitches, blocks, level);
    };
    u32 level = 0;
    // While the blocks of both images line up, copy them, and generate only the edges of the rectangle from the level
    // above.
    while (level < levelCount) {
        x.FindInner();
        y.FindInner();
        if (x.innerEnd <= x.dstInner || y.innerEnd <= y.dstInner || !srcLevels[level])
            break;
        ASSERT(dstLevels[level]);
        const ImgSize pixels = {(x.innerEnd - x.dstInner) * dstBlock.width,
                                (y.innerEnd - y.dstInner) * dstBlock.height};
        u8* dst =
            dstLevels[level] + size_t(x.dstInner) * BlockBytes(dstFormat) + size_t(y.dstInner) * dstPitches[level];
        const u8* src =
            srcLevels[level] + size_t(x.srcInner) * BlockBytes(srcFormat) + size_t(y.srcInner) * srcPitches[level];
        route.Blit(dst, dstPitches[level], src, srcPitches[level], pixels);
        if (level > 0) {
            rebuildRect({x.dst.whole, y.dst.whole, x.outerEnd, y.dstInner}, level);
            rebuildRect({x.dst.whole, y.innerEnd, x.outerEnd, y.outerEnd}, level);
            rebuildRect({x.dst.whole, y.dstInner, x.dstInner, y.innerEnd}, level);
            rebuildRect({x.innerEnd, y.dstInner, x.outerEnd, y.innerEnd}, level);
        }
        ++level;
        x.Halve();
        y.Halve();
        if (x.innerEnd <= x.dst.whole || y.innerEnd <= y.dst.whole || !x.IsInPhase() || !y.IsInPhase())
            break;
    }

    // No whole blocks can be copied to the remaining levels, so generate the rectangle from the next larger level.
    for (; level < levelCount; ++level) {
        rebuildRect({x.dst.whole, y.dst.whole, x.outerEnd, y.outerEnd}, level);
        x.Halve();
        y.Halve();
    }
}

void ImgBltRebuildRect(u8* const* levels, ImgFormat format, const ImgSize& size, const u32* pitches,
                       const ImgRect& blocks, u32 level) {
    ASSERT(std::has_single_bit(size.width) && std::has_single_bit(size.height));
    ASSERT(blocks.left < blocks.right && blocks.top < blocks.bottom);
    ASSERT(level >= 1);

    const size_t blockBytes = BlockBytes(format);
    const ImgSize block = ImgFmtGetBlockSize(format);
    const ImgSize parentSize = ImgCalcLevelSize(size, level - 1);
    const ImgSize region = {std::min(2 * (blocks.right - blocks.left) * block.width, parentSize.width),
                            std::min(2 * (blocks.bottom - blocks.top) * block.height, parentSize.height)};
    u8* const parent = levels[level - 1] + 2 * (blocks.left * blockBytes + size_t(blocks.top) * pitches[level - 1]);
    u8* const child = levels[level] + blocks.left * blockBytes + size_t(blocks.top) * pitches[level];
    u8* const levelPair[2] = {parent, child};
    ImgMipGenerate(levelPair, format, region, pitches + level - 1, 1, 2);
}
