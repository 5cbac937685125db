#include "Engine/Image/ImgMip.h"

#include "Engine/Image/ImgDxt.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <type_traits>

namespace {

// Where each channel lies in a pixel. Averages are taken in the channel's own width.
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

// One pixel from a group of 1, 2 or 4. Where the alphas differ, they weight the colours.
template <typename L, u32 Count> u32 Average(const u32* pixels) {
    u32 alphaSum = 0;
    bool areEqual = true;
    if constexpr (L::BITS[3] != 0) {
        for (u32 i = 0; i < Count; ++i) {
            const u32 alpha = L::Get(pixels[i], 3);
            alphaSum += alpha;
            areEqual &= alpha == L::Get(pixels[0], 3);
        }
    }
    u32 result = 0;
    for (u32 channel = 0; channel < 3; ++channel) {
        if (L::BITS[channel] == 0)
            continue;
        u32 sum = 0;
        if (areEqual) {
            for (u32 i = 0; i < Count; ++i)
                sum += L::Get(pixels[i], channel);
            sum = (sum + Count / 2) / Count;
        } else {
            for (u32 i = 0; i < Count; ++i)
                sum += L::Get(pixels[i], channel) * L::Get(pixels[i], 3);
            sum /= alphaSum;
        }
        result |= sum << L::SHIFTS[channel];
    }
    if constexpr (L::BITS[3] == 1) {
        // Half of a group of four is enough to be seen; of a pair, the one that is seen counts.
        result |= (areEqual ? L::Get(pixels[0], 3) : u32(2 * alphaSum >= Count)) << L::SHIFTS[3];
    } else if constexpr (L::BITS[3] != 0) {
        result |= alphaSum / Count << L::SHIFTS[3];
    }
    return result;
}

struct Level {
    u8*     pixels;
    size_t  pitch;
    ImgSize size;
};

// How many source pixels meet in one target pixel, along each axis.
template <u32 X, u32 Y> struct Group {
    static constexpr u32 WIDTH = X;
    static constexpr u32 HEIGHT = Y;
};

template <typename L, u32 Bytes, typename G> void ReducePixels(const Level& dst, const Level& src) {
    for (u32 y = 0; y < dst.size.height; ++y) {
        u8* to = dst.pixels + y * dst.pitch;
        const u8* from = src.pixels + y * G::HEIGHT * src.pitch;
        for (u32 x = 0; x < dst.size.width; ++x, to += Bytes, from += G::WIDTH * Bytes) {
            u32 group[G::WIDTH * G::HEIGHT] = {};
            for (u32 i = 0; i < std::size(group); ++i)
                std::memcpy(&group[i], from + i / G::WIDTH * src.pitch + i % G::WIDTH * Bytes, Bytes);
            const u32 pixel = Average<L, std::size(group)>(group);
            std::memcpy(to, &pixel, Bytes);
        }
    }
}

struct Codec {
    DxtLayout    layout;
    DxtAlphaMode mode;
    u32          words;
};

constexpr Codec DXT1 = {DXT_LAYOUT_COLOR, DXT_ALPHA_STRAIGHT, 2};
constexpr Codec DXT2 = {DXT_LAYOUT_EXPLICIT, DXT_ALPHA_PREMULTIPLIED, 4};
constexpr Codec DXT3 = {DXT_LAYOUT_EXPLICIT, DXT_ALPHA_STRAIGHT, 4};
constexpr Codec DXT4 = {DXT_LAYOUT_INTERPOLATED, DXT_ALPHA_PREMULTIPLIED, 4};
constexpr Codec DXT5 = {DXT_LAYOUT_INTERPOLATED, DXT_ALPHA_STRAIGHT, 4};
constexpr Codec DXTA = {DXT_LAYOUT_INTERPOLATED, DXT_ALPHA_ONLY, 2};

// Four whole bytes that are averaged without weights.
struct Plain {};

template <typename L, u32 Count> u32 AverageTexels(const u32* texels) {
    if constexpr (std::is_same_v<L, Plain>) {
        u32 result = 0;
        for (u32 shift = 0; shift < 32; shift += 8) {
            u32 sum = Count / 2;
            for (u32 i = 0; i < Count; ++i)
                sum += texels[i] >> shift & 0xFF;
            result |= sum / Count << shift;
        }
        return result;
    } else if constexpr (std::is_same_v<L, Argb1555>) {
        // The texels have 8 bits of each colour, but their alpha is 0 or 255.
        const u32 pixel = Average<Argb8888, Count>(texels);
        return (pixel & 0xFFFFFF) | (pixel >> 24 >= 127 ? 0xFF000000 : 0);
    } else {
        return Average<L, Count>(texels);
    }
}

// Colours that were multiplied by their alpha are divided by it without rounding here.
template <const Codec& C> void Decode(u32* texels, const u8* block) {
    constexpr bool isMultiplied = C.mode == DXT_ALPHA_PREMULTIPLIED;
    DxtDecodeBlock(texels, reinterpret_cast<const u32*>(block), C.layout, isMultiplied ? DXT_ALPHA_STRAIGHT : C.mode);
    if constexpr (isMultiplied)
        for (u32 i = 0; i < 16; ++i)
            if (const u32 texel = texels[i]; const u32 alpha = texel >> 24) {
                texels[i] = alpha << 24;
                for (u32 shift = 0; shift < 24; shift += 8)
                    texels[i] |= std::min((texel >> shift & 0xFF) * 255 / alpha, 255u) << shift;
            }
}

template <const Codec& C, typename L, typename G> void ReduceBlocks(const Level& dst, const Level& src) {
    for (u32 y = 0; y < dst.size.height; y += 4) {
        for (u32 x = 0; x < dst.size.width; x += 4) {
            u32 result[16];
            u32 texels[16];
            // Each source block becomes a part of the target block. Where there is none, the last one serves again.
            for (u32 part = 0; part < G::WIDTH * G::HEIGHT; ++part) {
                const u32 column = part % G::WIDTH;
                const u32 row = part / G::WIDTH;
                if (x + 2 * column < dst.size.width && y + 2 * row < dst.size.height) {
                    const size_t blockX = x / 4 * G::WIDTH + column;
                    const size_t blockY = y / 4 * G::HEIGHT + row;
                    Decode<C>(texels, src.pixels + blockY * src.pitch + blockX * C.words * 4);
                }
                for (u32 i = 0; i < 16 / (G::WIDTH * G::HEIGHT); ++i) {
                    const u32 toX = i % (4 / G::WIDTH);
                    const u32 toY = i / (4 / G::WIDTH);
                    u32 group[G::WIDTH * G::HEIGHT];
                    for (u32 j = 0; j < std::size(group); ++j)
                        group[j] = texels[4 * (toY * G::HEIGHT + j / G::WIDTH) + toX * G::WIDTH + j % G::WIDTH];
                    result[4 * (toY + row * 4 / G::HEIGHT) + toX + column * 4 / G::WIDTH] =
                        AverageTexels<L, std::size(group)>(group);
                }
            }
            u8* block = dst.pixels + y / 4 * dst.pitch + size_t(x / 4) * C.words * 4;
            u32 words;
            DxtEncodeBlock(reinterpret_cast<u32*>(block), words, result, C.layout, C.mode);
        }
    }
}

template <typename G> void Reduce(ImgFormat format, const Level& dst, const Level& src) {
    switch (format) {
    case IMG_ARGB_8888:
    case IMG_XRGB_8888: return ReducePixels<Argb8888, 4, G>(dst, src);
    case IMG_ARGB_4444: return ReducePixels<Argb4444, 2, G>(dst, src);
    case IMG_ARGB_1555: return ReducePixels<Argb1555, 2, G>(dst, src);
    case IMG_RGB_888: return ReducePixels<Rgb888, 3, G>(dst, src);
    case IMG_RGB_565: return ReducePixels<Rgb565, 2, G>(dst, src);
    case IMG_RGB_555: return ReducePixels<Rgb555, 2, G>(dst, src);
    case IMG_AL_88: return ReducePixels<Al88, 2, G>(dst, src);
    case IMG_AL_44: return ReducePixels<Al44, 1, G>(dst, src);
    case IMG_AL_8:
    case IMG_L_8:
    case IMG_A_8: return ReducePixels<Byte, 1, G>(dst, src);
    case IMG_DXT1: return ReduceBlocks<DXT1, Argb1555, G>(dst, src);
    case IMG_DXT2: return ReduceBlocks<DXT2, Argb8888, G>(dst, src);
    case IMG_DXT3: return ReduceBlocks<DXT3, Argb8888, G>(dst, src);
    case IMG_DXT4: return ReduceBlocks<DXT4, Argb8888, G>(dst, src);
    case IMG_DXT5: return ReduceBlocks<DXT5, Argb8888, G>(dst, src);
    case IMG_DXTA: return ReduceBlocks<DXTA, Plain, G>(dst, src);
    // The intensity is averaged as it is stored, like a colour.
    case IMG_DXTL: return ReduceBlocks<DXT5, Plain, G>(dst, src);
    default: FATAL("This format has no smaller levels");
    }
}

}  // namespace

void ImgMipGenerate(u8* const* levels, ImgFormat format, const ImgSize& size, const u32* pitches, u32 first, u32 end) {
    ASSERT(first > 0 && first <= end);
    const auto levelAt = [&](u32 level) {
        const ImgSize now = ImgCalcLevelSize(size, level);
        return Level{levels[level], pitches ? pitches[level] : ImgCalcPitch(format, now.width), now};
    };
    for (u32 level = first; level < end; ++level) {
        const Level dst = levelAt(level);
        const Level src = levelAt(level - 1);
        if (src.size.width > 1 && src.size.height > 1)
            Reduce<Group<2, 2>>(format, dst, src);
        else if (src.size.width > 1)
            Reduce<Group<2, 1>>(format, dst, src);
        else if (src.size.height > 1)
            Reduce<Group<1, 2>>(format, dst, src);
        else
            Reduce<Group<1, 1>>(format, dst, src);
    }
}

bool ImgMipIsPossible(ImgFormat format) {
    return format != IMG_R_32F && !(ImgFmtGetFlags(format) & (IMG_FMT_PALETTE | IMG_FMT_NORMAL | IMG_FMT_SIGNED));
}
