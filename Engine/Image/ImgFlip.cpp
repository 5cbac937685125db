/*
 * Mirrors each level of an image in its own memory. Pixels of uncompressed formats change places
 * as whole elements. In compressed levels, the blocks are reordered first, and then the per-texel
 * fields inside each block are mirrored, so stored colours and alphas stay exact. Only a
 * compressed level whose mirrored side isn't a multiple of 4 is converted to ARGB 8888 and back,
 * unless it fits into one block.
 */
#include "Engine/Image/ImgFlip.h"

#include "Engine/Image/ImgBlt.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace {

struct Directions {
    bool horizontal;
    bool vertical;
};

// Mirrors the texels in the upper left area of a block. `fields` has one field for each texel, texel 0 in the lowest
// bits.
template <u32 Bits> u64 FlipFields(u64 fields, const ImgSize& size, Directions directions) {
    constexpr u64 mask = (u64(1) << Bits) - 1;
    // Texels are read from `fields` and written to `result`, so a replaced texel is never read.
    // Texels outside the area keep their bits.
    u64 result = fields;
    for (u32 y = 0; y < size.height; ++y) {
        for (u32 x = 0; x < size.width; ++x) {
            const u32 targetX = directions.horizontal ? size.width - 1 - x : x;
            const u32 targetY = directions.vertical ? size.height - 1 - y : y;
            // A row has 4 fields even if the area is narrower. With 2-bit fields and a width of 4,
            // the texel at x = 0, y = 1 moves horizontally from bit 8 to bit 14.
            const u32 sourceBit = Bits * (4 * y + x);
            const u32 targetBit = Bits * (4 * targetY + targetX);
            result = (result & ~(mask << targetBit)) | (fields >> sourceBit & mask) << targetBit;
        }
    }
    return result;
}

// The layouts of 8 bytes. They differ in what stays in place before the per-texel fields: 32 bits
// of colours, nothing, or 16 bits of alphas.
enum class Part { Color, ExplicitAlpha, InterpolatedAlpha };

void FlipPart(u8* block, Part part, const ImgSize& size, Directions directions) {
    // The first byte has to end up in the lowest bits, as it does on little-endian machines.
    u64 bits;
    std::memcpy(&bits, block, sizeof bits);
    switch (part) {
    case Part::Color: bits = (bits & 0xFFFFFFFF) | FlipFields<2>(bits >> 32, size, directions) << 32; break;
    case Part::ExplicitAlpha: bits = FlipFields<4>(bits, size, directions); break;
    case Part::InterpolatedAlpha: bits = (bits & 0xFFFF) | FlipFields<3>(bits >> 16, size, directions) << 16; break;
    }
    std::memcpy(block, &bits, sizeof bits);
}

// Mirrors the order of the pixels or blocks of an image.
template <u32 Bytes> void FlipOrder(u8* elements, const ImgSize& size, Directions directions) {
    struct Element {
        u8 bytes[Bytes];
    };
    Element* const first = reinterpret_cast<Element*>(elements);
    Element* const last = first + size_t(size.width) * size.height;
    if (directions.horizontal && directions.vertical) {
        // Reversing the whole sequence mirrors both directions at once: index i becomes width *
        // height - 1 - i.
        std::reverse(first, last);
    } else if (directions.horizontal) {
        for (Element* row = first; row != last; row += size.width)
            std::reverse(row, row + size.width);
    } else {
        for (u32 y = 0; y < size.height / 2; ++y) {
            Element* row = first + size_t(y) * size.width;
            std::swap_ranges(row, row + size.width, last - size_t(y + 1) * size.width);
        }
    }
}

void FlipElements(u8* elements, u32 bytes, const ImgSize& size, Directions directions) {
    switch (bytes) {
    case 1: return FlipOrder<1>(elements, size, directions);
    case 2: return FlipOrder<2>(elements, size, directions);
    case 3: return FlipOrder<3>(elements, size, directions);
    case 4: return FlipOrder<4>(elements, size, directions);
    case 8: return FlipOrder<8>(elements, size, directions);
    default: return FlipOrder<16>(elements, size, directions);
    }
}

void ConvertLevel(u8* target, ImgFormat targetFormat, u8* source, ImgFormat sourceFormat, const ImgSize& size) {
    ImgBltConvert(&target, nullptr, targetFormat, nullptr, &source, nullptr, sourceFormat, nullptr, size, 1, 0,
                  nullptr);
}

void FlipBlockLevel(u8* pixels, ImgFormat format, const ImgSize& size, Directions directions) {
    // Mirrors only the used part of the block. In a 2 x 2 level, columns 0 and 1 change places,
    // and the padding stays outside.
    if (size.width <= 4 && size.height <= 4)
        return ImgFlipBlock(pixels, format, size, directions.horizontal, directions.vertical);
    // Convert the level to pixels and back if texels would move from one block to another.
    const bool crossesColumns = directions.horizontal && size.width % 4 != 0;
    const bool crossesRows = directions.vertical && size.height % 4 != 0;
    // With a width of 6, columns 0 and 1 would move to the second block, but 2 and 3 would stay in
    // the first.
    if (crossesColumns || crossesRows) {
        std::vector<u32> argb(size_t(size.width) * size.height);
        u8* const argbPixels = reinterpret_cast<u8*>(argb.data());
        ConvertLevel(argbPixels, IMG_ARGB_8888, pixels, format, size);
        FlipElements(argbPixels, 4, size, directions);
        ConvertLevel(pixels, format, argbPixels, IMG_ARGB_8888, size);
        return;
    }
    // Mirror the order of the blocks, and then the texels inside each block.
    const u32 blockBytes = 16 * ImgFmtGetBitsPerPixel(format) / 8;  // a block has 16 texels
    const ImgSize blocks = {(size.width + 3) / 4, (size.height + 3) / 4};
    FlipElements(pixels, blockBytes, blocks, directions);
    // A side that isn't a multiple of 4 gets here only if it isn't mirrored, so padding can't move
    // into the image.
    for (size_t i = 0; i < size_t(blocks.width) * blocks.height; ++i)
        ImgFlipBlock(pixels + i * blockBytes, format, {4, 4}, directions.horizontal, directions.vertical);
}

}  // namespace

void ImgFlipBlock(u8* block, ImgFormat format, const ImgSize& size, bool horizontal, bool vertical) {
    const Directions directions = {horizontal, vertical};
    switch (format) {
    case IMG_DXT1: FlipPart(block, Part::Color, size, directions); break;
    case IMG_DXTA: FlipPart(block, Part::InterpolatedAlpha, size, directions); break;
    case IMG_DXT2:
    case IMG_DXT3:
        FlipPart(block, Part::ExplicitAlpha, size, directions);
        FlipPart(block + 8, Part::Color, size, directions);
        break;
    default:
        FlipPart(block, Part::InterpolatedAlpha, size, directions);
        FlipPart(block + 8, Part::Color, size, directions);
    }
}

void ImgFlipLevels(u8* const* levels, ImgFormat format, const ImgSize& size, u32 levelCount, bool horizontal,
                   bool vertical) {
    // FlipOrder mirrors vertically whenever `horizontal` is false, so it must not run if neither
    // direction is set.
    if (!horizontal && !vertical)
        return;
    const bool hasBlocks = ImgFmtGetFlags(format) & IMG_FMT_BLOCK;
    for (u32 level = 0; level < levelCount; ++level) {
        // A 12 x 12 image in a block format takes every path: level 0 is mirrored by blocks, level
        // 1 (6 x 6) through ARGB, level 2 (3 x 3) as one block.
        const ImgSize levelSize = ImgCalcLevelSize(size, level);
        if (hasBlocks)
            FlipBlockLevel(levels[level], format, levelSize, {horizontal, vertical});
        else
            FlipElements(levels[level], ImgFmtGetBitsPerPixel(format) / 8, levelSize, {horizontal, vertical});
    }
}
