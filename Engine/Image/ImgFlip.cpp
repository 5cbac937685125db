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

// The texels of a block as fields of equal width in one number, texel 0 lowest. Moves those of the upper left
// width x height texels.
template <u32 Bits> u64 FlipFields(u64 fields, const ImgSize& size, Directions flip) {
    constexpr u64 mask = (u64(1) << Bits) - 1;
    u64 result = fields;
    for (u32 y = 0; y < size.height; ++y) {
        for (u32 x = 0; x < size.width; ++x) {
            const u32 toX = flip.horizontal ? size.width - 1 - x : x;
            const u32 toY = flip.vertical ? size.height - 1 - y : y;
            const u32 from = Bits * (4 * y + x);
            const u32 to = Bits * (4 * toY + toX);
            result = (result & ~(mask << to)) | (fields >> from & mask) << to;
        }
    }
    return result;
}

enum class Part { Color, ExplicitAlpha, InterpolatedAlpha };

void FlipPart(u8* block, Part part, const ImgSize& size, Directions flip) {
    u64 bits;
    std::memcpy(&bits, block, sizeof bits);
    switch (part) {
    case Part::Color: bits = (bits & 0xFFFFFFFF) | FlipFields<2>(bits >> 32, size, flip) << 32; break;
    case Part::ExplicitAlpha: bits = FlipFields<4>(bits, size, flip); break;
    case Part::InterpolatedAlpha: bits = (bits & 0xFFFF) | FlipFields<3>(bits >> 16, size, flip) << 16; break;
    }
    std::memcpy(block, &bits, sizeof bits);
}

// Mirrors the order of a table of elements: pixels or blocks.
template <u32 Bytes> void FlipOrder(u8* elements, const ImgSize& size, Directions flip) {
    struct Element {
        u8 bytes[Bytes];
    };
    Element* const first = reinterpret_cast<Element*>(elements);
    Element* const last = first + size_t(size.width) * size.height;
    if (flip.horizontal && flip.vertical) {
        std::reverse(first, last);
    } else if (flip.horizontal) {
        for (Element* row = first; row != last; row += size.width)
            std::reverse(row, row + size.width);
    } else {
        for (u32 y = 0; y < size.height / 2; ++y) {
            Element* row = first + size_t(y) * size.width;
            std::swap_ranges(row, row + size.width, last - size_t(y + 1) * size.width);
        }
    }
}

void FlipElements(u8* elements, u32 bytes, const ImgSize& size, Directions flip) {
    switch (bytes) {
    case 1: return FlipOrder<1>(elements, size, flip);
    case 2: return FlipOrder<2>(elements, size, flip);
    case 3: return FlipOrder<3>(elements, size, flip);
    case 4: return FlipOrder<4>(elements, size, flip);
    case 8: return FlipOrder<8>(elements, size, flip);
    default: return FlipOrder<16>(elements, size, flip);
    }
}

void FlipBlockLevel(u8* pixels, ImgFormat format, const ImgSize& size, Directions flip) {
    const u32 blockBytes = 2 * ImgFmtGetBitsPerPixel(format);
    if (size.width <= 4 && size.height <= 4)
        return ImgFlipBlock(pixels, format, size, flip.horizontal, flip.vertical);
    if ((flip.horizontal && size.width % 4 != 0) || (flip.vertical && size.height % 4 != 0)) {
        std::vector<u32> argb(size_t(size.width) * size.height);
        u8* scratch = reinterpret_cast<u8*>(argb.data());
        ImgBltConvert(&scratch, nullptr, IMG_ARGB_8888, nullptr, &pixels, nullptr, format, nullptr, size, 1, 0,
                      nullptr);
        FlipElements(scratch, 4, size, flip);
        ImgBltConvert(&pixels, nullptr, format, nullptr, &scratch, nullptr, IMG_ARGB_8888, nullptr, size, 1, 0,
                      nullptr);
        return;
    }
    // Texels change their places inside the blocks, and the blocks change theirs.
    const ImgSize blocks = {(size.width + 3) / 4, (size.height + 3) / 4};
    FlipElements(pixels, blockBytes, blocks, flip);
    for (size_t i = 0; i < size_t(blocks.width) * blocks.height; ++i)
        ImgFlipBlock(pixels + i * blockBytes, format, {4, 4}, flip.horizontal, flip.vertical);
}

}  // namespace

void ImgFlipBlock(u8* block, ImgFormat format, const ImgSize& size, bool horizontal, bool vertical) {
    const Directions flip = {horizontal, vertical};
    switch (format) {
    case IMG_DXT1: FlipPart(block, Part::Color, size, flip); break;
    case IMG_DXTA: FlipPart(block, Part::InterpolatedAlpha, size, flip); break;
    case IMG_DXT2:
    case IMG_DXT3:
        FlipPart(block, Part::ExplicitAlpha, size, flip);
        FlipPart(block + 8, Part::Color, size, flip);
        break;
    default:
        FlipPart(block, Part::InterpolatedAlpha, size, flip);
        FlipPart(block + 8, Part::Color, size, flip);
    }
}

void ImgFlipLevels(u8* const* levels, ImgFormat format, const ImgSize& size, u32 levelCount, bool horizontal,
                   bool vertical) {
    if (!horizontal && !vertical)
        return;
    const bool hasBlocks = ImgFmtGetFlags(format) & IMG_FMT_BLOCK;
    for (u32 level = 0; level < levelCount; ++level) {
        const ImgSize now = ImgCalcLevelSize(size, level);
        if (hasBlocks)
            FlipBlockLevel(levels[level], format, now, {horizontal, vertical});
        else
            FlipElements(levels[level], ImgFmtGetBitsPerPixel(format) / 8, now, {horizontal, vertical});
    }
}
