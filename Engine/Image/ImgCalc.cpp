/*
 * Works out mip level counts, sizes, byte counts and pitches from the arguments alone, keeping no
 * state. Byte counts and pitches both round dimensions up to whole blocks, so a level smaller than
 * a block still takes a full one.
 */
#include "Engine/Image/ImgCalc.h"

#include <algorithm>
#include <bit>

u32 ImgCalcMipLevels(const ImgSize& size) {
    ASSERT(size.width != 0 && size.height != 0);
    const u32 side = std::max(size.width, size.height);
    const u32 log = static_cast<u32>(std::bit_width(side)) - 1;
    // Tests the bit below the highest one, which is set from 1.5 times a power of two: 5 gives 3
    // levels, 6 gives 4. A side of 1 has no such bit, and the shift count would wrap.
    const bool isRoundedUp = log > 0 && (side >> (log - 1) & 1);
    return log + (isRoundedUp ? 2 : 1);
}

ImgSize ImgCalcLevelSize(const ImgSize& size, u32 level) {
    // Shifting a u32 by 32 or more is undefined.
    if (level >= 32)
        return {1, 1};
    return {std::max(1u, size.width >> level), std::max(1u, size.height >> level)};
}

size_t ImgCalcLevelBytes(ImgFormat format, const ImgSize& size, u32 level) {
    return ImgCalcLevelBytesBpp(ImgFmtGetBitsPerPixel(format), ImgFmtGetBlockSize(format), size, level);
}

size_t ImgCalcLevelBytesBpp(u32 bitsPerPixel, const ImgSize& blockSize, const ImgSize& size, u32 level) {
    ASSERT(std::has_single_bit(blockSize.width) && std::has_single_bit(blockSize.height));
    const ImgSize levelSize = ImgCalcLevelSize(size, level);
    // The mask rounds up correctly only for powers of two. With u64, neither the rounding nor the
    // product is cut to 32 bits.
    const u64 width = (u64(levelSize.width) + blockSize.width - 1) & ~u64(blockSize.width - 1);
    const u64 height = (u64(levelSize.height) + blockSize.height - 1) & ~u64(blockSize.height - 1);
    return width * height * bitsPerPixel / 8;
}

u32 ImgCalcPitch(ImgFormat format, u32 width) {
    const ImgSize blockSize = ImgFmtGetBlockSize(format);
    const u32 paddedWidth = (width + blockSize.width - 1) & ~(blockSize.width - 1);
    // One row of blocks spans `blockSize.height` rows of pixels.
    return paddedWidth * blockSize.height * ImgFmtGetBitsPerPixel(format) / 8;
}

void ImgCalcPitches(ImgFormat format, u32 width, u32 levelCount, u32* pitches) {
    for (u32 level = 0; level < levelCount; ++level) {
        pitches[level] = ImgCalcPitch(format, width);
        // Repeated halving rounds down just as the shift in ImgCalcLevelSize does, so the widths
        // match.
        width = std::max(1u, width / 2);
    }
}
