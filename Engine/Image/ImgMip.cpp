#include "Engine/Image/ImgMip.h"

#include "Engine/Image/ImgDxt.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <type_traits>

namespace {

// The number of bits of each channel, and where they are in a pixel.
template <u32 Blue, u32 Green, u32 Red, u32 Alpha> struct Layout {
    static constexpr u32 BITS[4] = {Blue, Green, Red, Alpha};
    static constexpr u32 SHIFTS[4] = {0, Blue, Blue + Green, Blue + Green + Red};
    static constexpr u32 Get(u32 pixel, u32 channel) {
        return pixel >> SHIFTS[channel] & ((1u << BITS[channel]) - 1);
    }
};

using Argb8888 = Layout<8, 8, 8, 8>;
using Argb4444 = Layout<4, 4, 4, 4>;
using Argb1555 = Layout<5, 5, 5, 1>;
using Rgb888 = Layout<8, 8, 8, 0>;
using Rgb565 = Layout<5, 6, 5, 0>;
using Rgb555 = Layout<5, 5, 5, 0>;
using Al88 = Layout<8, 0, 0, 8>;
using Al44 = Layout<4, 0, 0, 4>;
using Byte = Layout<8, 0, 0, 0>;

constexpr u32 ALPHA = 3;  // the index of the channel

// Returns the average of a colour channel. If `alphaSum` isn't 0, the pixels are weighted by their alpha.
template <typename Pixel, u32 Count> u32 AverageColorChannel(const u32* pixels, u32 channel, u32 alphaSum) {
    u32 sum = 0;
    if (alphaSum != 0) {
        for (u32 i = 0; i < Count; ++i)
            sum += Pixel::Get(pixels[i], channel) * Pixel::Get(pixels[i], ALPHA);
        return sum / alphaSum;
    }
    for (u32 i = 0; i < Count; ++i)
        sum += Pixel::Get(pixels[i], channel);
    return (sum + Count / 2) / Count;
}

template <typename Pixel, u32 Count> u32 AverageAlpha(u32 alphaSum) {
    // With one bit, the result is opaque if at least half of the pixels are.
    if constexpr (Pixel::BITS[ALPHA] == 1)
        return 2 * alphaSum >= Count ? 1 : 0;
    else
        return alphaSum / Count;
}

// Averages a group of 1, 2 or 4 pixels. If their alpha values differ, the colours are weighted by alpha. The result has
// the same layout as the pixels.
template <typename Pixel, u32 Count> u32 Average(const u32* pixels) {
    u32 result = 0;
    u32 weightSum = 0;
    if constexpr (Pixel::BITS[ALPHA] != 0) {
        u32 alphaSum = 0;
        bool isAlphaEqual = true;
        for (u32 i = 0; i < Count; ++i) {
            const u32 alpha = Pixel::Get(pixels[i], ALPHA);
            alphaSum += alpha;
            isAlphaEqual &= alpha == Pixel::Get(pixels[0], ALPHA);
        }
        weightSum = isAlphaEqual ? 0 : alphaSum;
        result = AverageAlpha<Pixel, Count>(alphaSum) << Pixel::SHIFTS[ALPHA];
    }
    for (u32 channel = 0; channel < ALPHA; ++channel) {
        if (Pixel::BITS[channel] != 0)
            result |= AverageColorChannel<Pixel, Count>(pixels, channel, weightSum) << Pixel::SHIFTS[channel];
    }
    return result;
}

struct Level {
    u8*     pixels;
    size_t  pitch;
    ImgSize size;
};

// How many source pixels along each axis become one target pixel.
template <u32 X, u32 Y> struct GroupOf {
    static constexpr u32 WIDTH = X;
    static constexpr u32 HEIGHT = Y;
};

// Makes each target pixel the average of a group of source pixels.
template <typename Pixel, u32 Bytes, typename Group> void ReducePixels(const Level& dst, const Level& src) {
    for (u32 y = 0; y < dst.size.height; ++y) {
        u8* dstPixel = dst.pixels + y * dst.pitch;
        const u8* srcPixel = src.pixels + y * Group::HEIGHT * src.pitch;
        for (u32 x = 0; x < dst.size.width; ++x, dstPixel += Bytes, srcPixel += Group::WIDTH * Bytes) {
            u32 group[Group::WIDTH * Group::HEIGHT] = {};
            for (u32 i = 0; i < std::size(group); ++i) {
                const size_t row = i / Group::WIDTH;
                const size_t column = i % Group::WIDTH;
                std::memcpy(&group[i], srcPixel + row * src.pitch + column * Bytes, Bytes);
            }
            const u32 pixel = Average<Pixel, std::size(group)>(group);
            std::memcpy(dstPixel, &pixel, Bytes);
        }
    }
}

struct Codec {
    DxtLayout    layout;
    DxtAlphaMode mode;
    u32          words;  // in a block
};

constexpr Codec DXT1 = {DXT_LAYOUT_COLOR, DXT_ALPHA_STRAIGHT, 2};
constexpr Codec DXT2 = {DXT_LAYOUT_EXPLICIT, DXT_ALPHA_PREMULTIPLIED, 4};
constexpr Codec DXT3 = {DXT_LAYOUT_EXPLICIT, DXT_ALPHA_STRAIGHT, 4};
constexpr Codec DXT4 = {DXT_LAYOUT_INTERPOLATED, DXT_ALPHA_PREMULTIPLIED, 4};
constexpr Codec DXT5 = {DXT_LAYOUT_INTERPOLATED, DXT_ALPHA_STRAIGHT, 4};
constexpr Codec DXTA = {DXT_LAYOUT_INTERPOLATED, DXT_ALPHA_ONLY, 2};

// Used instead of a Layout to average all four bytes without weights.
struct Unweighted {};

template <u32 Count> u32 AverageUnweighted(const u32* texels) {
    u32 result = 0;
    for (u32 shift = 0; shift < 32; shift += 8) {
        u32 sum = 0;
        for (u32 i = 0; i < Count; ++i)
            sum += texels[i] >> shift & 0xFF;
        const u32 average = (sum + Count / 2) / Count;
        result |= average << shift;
    }
    return result;
}

// Averages decoded texels, which always have 8 bits per channel.
template <typename Pixel, u32 Count> u32 AverageTexels(const u32* texels) {
    if constexpr (std::is_same_v<Pixel, Unweighted>) {
        return AverageUnweighted<Count>(texels);
    } else if constexpr (std::is_same_v<Pixel, Argb1555>) {
        // The alpha of the texels is 0 or 255. The result is opaque if at least half of them are: two of four give 127.
        const u32 pixel = Average<Argb8888, Count>(texels);
        const bool isOpaque = pixel >> 24 >= 127;
        return (pixel & 0xFFFFFF) | (isOpaque ? 0xFF000000 : 0);
    } else {
        return Average<Pixel, Count>(texels);
    }
}

// Decodes a block. Premultiplied colours are divided by their alpha without rounding.
template <const Codec& BlockCodec> void Decode(u32* texels, const u8* block) {
    constexpr bool isPremultiplied = BlockCodec.mode == DXT_ALPHA_PREMULTIPLIED;
    DxtDecodeBlock(texels, reinterpret_cast<const u32*>(block), BlockCodec.layout,
                   isPremultiplied ? DXT_ALPHA_STRAIGHT : BlockCodec.mode);
    if constexpr (isPremultiplied) {
        for (u32 i = 0; i < 16; ++i) {
            const u32 texel = texels[i];
            const u32 alpha = texel >> 24;
            if (alpha == 0)
                continue;
            texels[i] = alpha << 24;
            for (u32 shift = 0; shift < 24; shift += 8)
                texels[i] |= std::min((texel >> shift & 0xFF) * 255 / alpha, 255u) << shift;
        }
    }
}

// Copies the texels of a block that are combined into one.
template <typename Group> void GatherGroup(u32* group, const u32* source, u32 groupColumn, u32 groupRow) {
    for (u32 i = 0; i < Group::WIDTH * Group::HEIGHT; ++i) {
        const u32 x = groupColumn * Group::WIDTH + i % Group::WIDTH;
        const u32 y = groupRow * Group::HEIGHT + i / Group::WIDTH;
        group[i] = source[4 * y + x];
    }
}

// Reduces a source block, which becomes a part of the target block: a quarter or a half of it, or all.
template <typename Pixel, typename Group> void ReducePart(u32* target, const u32* source, u32 partColumn, u32 partRow) {
    constexpr u32 partWidth = 4 / Group::WIDTH;
    constexpr u32 partHeight = 4 / Group::HEIGHT;
    for (u32 y = 0; y < partHeight; ++y) {
        for (u32 x = 0; x < partWidth; ++x) {
            u32 group[Group::WIDTH * Group::HEIGHT];
            GatherGroup<Group>(group, source, x, y);
            const u32 targetX = partColumn * partWidth + x;
            const u32 targetY = partRow * partHeight + y;
            target[4 * targetY + targetX] = AverageTexels<Pixel, std::size(group)>(group);
        }
    }
}

template <const Codec& BlockCodec> u8* GetBlock(const Level& level, size_t column, size_t row) {
    return level.pixels + row * level.pitch + column * BlockCodec.words * sizeof(u32);
}

// Calculates the texels of a target block. Each source block becomes a part of it. Parts outside the image have no
// source block, so they repeat the last part inside.
template <const Codec& BlockCodec, typename Pixel, typename Group>
void ReduceToBlock(u32* texels, u32 blockColumn, u32 blockRow, const Level& dst, const Level& src) {
    constexpr u32 partWidth = 4 / Group::WIDTH;
    constexpr u32 partHeight = 4 / Group::HEIGHT;
    u32 sourceTexels[16];
    for (u32 partRow = 0; partRow < Group::HEIGHT; ++partRow) {
        for (u32 partColumn = 0; partColumn < Group::WIDTH; ++partColumn) {
            const u32 partX = 4 * blockColumn + partColumn * partWidth;
            const u32 partY = 4 * blockRow + partRow * partHeight;
            const bool isInImage = partX < dst.size.width && partY < dst.size.height;
            if (isInImage) {
                const u32 sourceColumn = blockColumn * Group::WIDTH + partColumn;
                const u32 sourceRow = blockRow * Group::HEIGHT + partRow;
                Decode<BlockCodec>(sourceTexels, GetBlock<BlockCodec>(src, sourceColumn, sourceRow));
            }
            // Outside the image, `sourceTexels` still has the previous source block. The first part is always inside.
            ReducePart<Pixel, Group>(texels, sourceTexels, partColumn, partRow);
        }
    }
}

template <const Codec& BlockCodec, typename Pixel, typename Group>
void ReduceBlocks(const Level& dst, const Level& src) {
    const u32 columns = (dst.size.width + 3) / 4;
    const u32 rows = (dst.size.height + 3) / 4;
    for (u32 row = 0; row < rows; ++row) {
        for (u32 column = 0; column < columns; ++column) {
            u32 texels[16];
            ReduceToBlock<BlockCodec, Pixel, Group>(texels, column, row, dst, src);
            u32* block = reinterpret_cast<u32*>(GetBlock<BlockCodec>(dst, column, row));
            u32 words;
            DxtEncodeBlock(block, words, texels, BlockCodec.layout, BlockCodec.mode);
        }
    }
}

template <typename Group> void Reduce(ImgFormat format, const Level& dst, const Level& src) {
    switch (format) {
    case IMG_ARGB_8888:
    case IMG_XRGB_8888: return ReducePixels<Argb8888, 4, Group>(dst, src);
    case IMG_ARGB_4444: return ReducePixels<Argb4444, 2, Group>(dst, src);
    case IMG_ARGB_1555: return ReducePixels<Argb1555, 2, Group>(dst, src);
    case IMG_RGB_888: return ReducePixels<Rgb888, 3, Group>(dst, src);
    case IMG_RGB_565: return ReducePixels<Rgb565, 2, Group>(dst, src);
    case IMG_RGB_555: return ReducePixels<Rgb555, 2, Group>(dst, src);
    case IMG_AL_88: return ReducePixels<Al88, 2, Group>(dst, src);
    case IMG_AL_44: return ReducePixels<Al44, 1, Group>(dst, src);
    case IMG_AL_8:
    case IMG_L_8:
    case IMG_A_8: return ReducePixels<Byte, 1, Group>(dst, src);
    case IMG_DXT1: return ReduceBlocks<DXT1, Argb1555, Group>(dst, src);
    case IMG_DXT2: return ReduceBlocks<DXT2, Argb8888, Group>(dst, src);
    case IMG_DXT3: return ReduceBlocks<DXT3, Argb8888, Group>(dst, src);
    case IMG_DXT4: return ReduceBlocks<DXT4, Argb8888, Group>(dst, src);
    case IMG_DXT5: return ReduceBlocks<DXT5, Argb8888, Group>(dst, src);
    case IMG_DXTA: return ReduceBlocks<DXTA, Unweighted, Group>(dst, src);
    // Average the intensity in its stored form, like a colour.
    case IMG_DXTL: return ReduceBlocks<DXT5, Unweighted, Group>(dst, src);
    default: FATAL("This format has no smaller levels");
    }
}

}  // namespace

void ImgMipGenerate(u8* const* levels, ImgFormat format, const ImgSize& size, const u32* pitches, u32 firstLevel,
                    u32 endLevel) {
    ASSERT(firstLevel > 0 && firstLevel <= endLevel);
    const auto getLevel = [&](u32 level) {
        const ImgSize levelSize = ImgCalcLevelSize(size, level);
        return Level{levels[level], pitches ? pitches[level] : ImgCalcPitch(format, levelSize.width), levelSize};
    };
    for (u32 level = firstLevel; level < endLevel; ++level) {
        const Level dst = getLevel(level);
        const Level src = getLevel(level - 1);
        if (src.size.width > 1 && src.size.height > 1)
            Reduce<GroupOf<2, 2>>(format, dst, src);
        else if (src.size.width > 1)
            Reduce<GroupOf<2, 1>>(format, dst, src);
        else if (src.size.height > 1)
            Reduce<GroupOf<1, 2>>(format, dst, src);
        else
            Reduce<GroupOf<1, 1>>(format, dst, src);
    }
}

bool ImgMipIsPossible(ImgFormat format) {
    return format != IMG_R_32F && !(ImgFmtGetFlags(format) & (IMG_FMT_PALETTE | IMG_FMT_NORMAL | IMG_FMT_SIGNED));
}
