#include "Engine/Image/ImgAdj.h"

#include "Engine/Image/ImgDxt.h"
#include "Engine/Image/ImgPixel.h"
#include "Engine/Image/ImgPrec.h"

#include <algorithm>
#include <cmath>
#include <type_traits>

namespace {

// An ImgAdjMatrix in fixed-point numbers with 16 fractional bits.
struct FixedMatrix {
    s64 m[3][4];

    explicit FixedMatrix(const ImgAdjMatrix& matrix) {
        constexpr f32 limit = 1e9f;
        for (u32 row = 0; row < 3; ++row) {
            for (u32 column = 0; column < 4; ++column) {
                ASSERT(std::isfinite(matrix.m[row][column]));
                m[row][column] = static_cast<s64>(std::clamp(matrix.m[row][column], -limit, limit) * 65536);
            }
        }
    }

    // Returns the new colour. Alpha doesn't change.
    u32 Apply(u32 argb) const {
        const s64 blue = argb & 0xFF;
        const s64 green = argb >> 8 & 0xFF;
        const s64 red = argb >> 16 & 0xFF;
        u32 result = argb & 0xFF000000;
        for (u32 row = 0; row < 3; ++row) {
            // The sum has 16 fractional bits, too. The largest valid one is just below 256.
            const s64 sum = m[row][0] * blue + m[row][1] * green + m[row][2] * red + m[row][3];
            result |= static_cast<u32>(std::clamp<s64>(sum, 0, 0xFFFFFF) >> 16) << (8 * row);
        }
        return result;
    }
};

template <typename Pixel> void AdjustPixels(u8* pixels, const ImgSize& size, const FixedMatrix& matrix) {
    using Packed = typename Pixel::Packed;
    u8* const end = pixels + size_t(size.width) * size.height * sizeof(Packed);
    for (; pixels != end; pixels += sizeof(Packed)) {
        Packed packed;
        std::memcpy(&packed, pixels, sizeof packed);
        packed = static_cast<Packed>(Pixel::Narrow(matrix.Apply(Pixel::Widen(u32(packed)))));
        std::memcpy(pixels, &packed, sizeof packed);
    }
}

void Adjust888(u8* pixels, const ImgSize& size, const FixedMatrix& matrix) {
    u8* const end = pixels + size_t(size.width) * size.height * 3;
    for (; pixels != end; pixels += 3) {
        const u32 color = matrix.Apply(u32(pixels[2]) << 16 | u32(pixels[1]) << 8 | pixels[0]);
        std::memcpy(pixels, &color, 3);
    }
}

size_t GetBlockCount(const ImgSize& size) {
    const size_t columns = (size_t(size.width) + 3) / 4;
    const size_t rows = (size_t(size.height) + 3) / 4;
    return columns * rows;
}

// Adapts the indices of a block whose two colours have been swapped.
u32 SwapIndices(u32 indices, bool hasThreeColors) {
    constexpr u32 lowBits = 0x55555555;  // the lower bit of each index
    if (!hasThreeColors)
        return indices ^ lowBits;  // swap 0 and 1, and 2 and 3
    // Swap only 0 and 1. Index 2 is the average of both colours, and 3 is transparent.
    const u32 isBelow2 = ~(indices >> 1) & lowBits;
    return indices ^ isBelow2;
}

// Adjusts the two colours of a block. Their order must not change, because it selects the mode in DXT1: a block has
// four colours if the first one is larger, and otherwise three (ImgDxt.h).
void AdjustColorBlock(u32* block, const FixedMatrix& matrix, bool allowThreeColors) {
    u32& endpoints = block[0];
    u32& indices = block[1];
    const u32 old0 = endpoints & 0xFFFF;
    const u32 old1 = endpoints >> 16;
    const bool hasThreeColors = allowThreeColors && old0 <= old1;
    u32 c0 = ImgRgb565::Narrow(matrix.Apply(ImgRgb565::Widen(old0)));
    u32 c1 = ImgRgb565::Narrow(matrix.Apply(ImgRgb565::Widen(old1)));
    if (c0 == c1) {
        endpoints = c0 | c1 << 16;
        if (!hasThreeColors)
            indices = 0;  // equal colours select the mode with three colours, where index 3 can be transparent
        return;
    }
    const bool isReversed = hasThreeColors ? c0 > c1 : c0 < c1;
    if (isReversed) {
        std::swap(c0, c1);
        indices = SwapIndices(indices, hasThreeColors);
    }
    endpoints = c0 | c1 << 16;
}

// Adjusts the colours of a DXT1 to DXT5 level. They are in the last two words of each block. Only DXT1 has no alpha
// words before them, and only its blocks can have three colours.
void AdjustBlocks(u8* pixels, const ImgSize& size, const FixedMatrix& matrix, bool isDxt1) {
    const u32 blockWords = isDxt1 ? 2 : 4;
    u32* colors = reinterpret_cast<u32*>(pixels) + blockWords - 2;
    const size_t blockCount = GetBlockCount(size);
    for (size_t i = 0; i < blockCount; ++i, colors += blockWords)
        AdjustColorBlock(colors, matrix, isDxt1);
}

// Adjusts a DXTL level. The alpha part of its blocks scales the colours, so they have to be decoded and encoded again.
void AdjustIntensityBlocks(u8* pixels, const ImgSize& size, const FixedMatrix& matrix) {
    constexpr u32 blockWords = 4;
    u32* block = reinterpret_cast<u32*>(pixels);
    const size_t blockCount = GetBlockCount(size);
    for (size_t i = 0; i < blockCount; ++i, block += blockWords) {
        u32 texels[16];
        DxtDecodeBlock(texels, block, DXT_LAYOUT_INTERPOLATED, DXT_ALPHA_INTENSITY);
        for (u32& texel : texels)
            texel = matrix.Apply(texel);
        u32 wordCount;
        DxtEncodeBlock(block, wordCount, texels, DXT_LAYOUT_INTERPOLATED, DXT_ALPHA_INTENSITY);
    }
}

void AdjustLevel(u8* pixels, ImgFormat format, const ImgSize& size, const FixedMatrix& matrix) {
    switch (format) {
    case IMG_ARGB_8888:
    case IMG_XRGB_8888: return AdjustPixels<ImgArgb8888>(pixels, size, matrix);
    case IMG_ARGB_4444: return AdjustPixels<ImgArgb4444>(pixels, size, matrix);
    case IMG_ARGB_1555: return AdjustPixels<ImgArgb1555>(pixels, size, matrix);
    case IMG_RGB_888: return Adjust888(pixels, size, matrix);
    case IMG_RGB_565: return AdjustPixels<ImgRgb565>(pixels, size, matrix);
    case IMG_RGB_555: return AdjustPixels<ImgRgb555>(pixels, size, matrix);
    case IMG_AL_88: return AdjustPixels<ImgAl88>(pixels, size, matrix);
    case IMG_AL_44: return AdjustPixels<ImgAl44>(pixels, size, matrix);
    case IMG_AL_8:
    case IMG_L_8: return AdjustPixels<ImgL8>(pixels, size, matrix);
    case IMG_DXT1:
    case IMG_DXT2:
    case IMG_DXT3:
    case IMG_DXT4:
    case IMG_DXT5: return AdjustBlocks(pixels, size, matrix, format == IMG_DXT1);
    case IMG_DXTL: return AdjustIntensityBlocks(pixels, size, matrix);
    default: FATAL("This format has no colours to adjust");
    }
}

}  // namespace

void ImgAdjMatrixIdentity(ImgAdjMatrix& matrix) {
    matrix = {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}}};
}

void ImgAdjMatrixConcat(const ImgAdjMatrix& next, ImgAdjMatrix& matrix) {
    const ImgAdjMatrix old = matrix;
    for (u32 row = 0; row < 3; ++row) {
        for (u32 column = 0; column < 4; ++column) {
            f32 sum = column == 3 ? next.m[row][3] : 0;
            for (u32 i = 0; i < 3; ++i)
                sum += next.m[row][i] * old.m[i][column];
            matrix.m[row][column] = sum;
        }
    }
}

void ImgAdjBrightnessContrast(ImgAdjMatrix& matrix, f32 brightness, f32 contrast) {
    ImgAdjChannelBrightness(matrix, brightness, brightness, brightness, contrast);
}

void ImgAdjChannelBrightness(ImgAdjMatrix& matrix, f32 blue, f32 green, f32 red, f32 contrast) {
    const auto offset = [&](f32 brightness) { return (2 * brightness + 1 - contrast) * 128; };
    ImgAdjMatrixConcat(
        {{{contrast, 0, 0, offset(blue)}, {0, contrast, 0, offset(green)}, {0, 0, contrast, offset(red)}}}, matrix);
}

void ImgAdjScale(ImgAdjMatrix& matrix, f32 blue, f32 green, f32 red) {
    ImgAdjMatrixConcat({{{blue, 0, 0, 0}, {0, green, 0, 0}, {0, 0, red, 0}}}, matrix);
}

// Appends an adjustment to the matrix: rotates the hue by `angle` in radians, and multiplies the saturation and the
// brightness by `saturation` and `value`.
void ImgAdjHueSaturation(ImgAdjMatrix& matrix, f32 angle, f32 saturation, f32 value) {
    // These matrices convert to two axes of chroma and one of grey, and back.
    constexpr ImgAdjMatrix toChroma = {
        {{0.707107f, 0, -0.707107f, 0}, {-0.408248f, 0.816497f, -0.408248f, 0}, {0.57735f, 0.57735f, 0.57735f, 0}}};
    constexpr ImgAdjMatrix fromChroma = {
        {{0.707107f, -0.408248f, 0.57735f, 0}, {0, 0.816497f, 0.57735f, 0}, {-0.707107f, -0.408248f, 0.57735f, 0}}};
    const f32 cosine = saturation * std::cos(angle);
    const f32 sine = saturation * std::sin(angle);
    ImgAdjMatrixConcat(toChroma, matrix);
    ImgAdjMatrixConcat({{{cosine, sine, 0, 0}, {-sine, cosine, 0, 0}, {0, 0, value, 0}}}, matrix);
    ImgAdjMatrixConcat(fromChroma, matrix);
}

void ImgAdjApply(u8* const* levels, ImgFormat format, const ImgSize& size, u32 levelCount, const ImgAdjMatrix& matrix) {
    ASSERT(levelCount != 0);
    const FixedMatrix fixed(matrix);
    for (u32 level = 0; level < levelCount; ++level)
        AdjustLevel(levels[level], format, ImgCalcLevelSize(size, level), fixed);
}
