#include "Engine/Image/ImgScale.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

namespace {

// The blue, green, red and alpha of a pixel, which are processed together.
using Channels = f32 __attribute__((vector_size(16)));
using Bytes = u8 __attribute__((vector_size(4)));

// The four source pixels on one axis that contribute to a target pixel, and their weights.
struct Taps {
    u32 index[4];
    f32 weight[4];
};

// Wraps a position that is slightly outside the image around to the opposite edge.
u32 WrapPosition(s64 position, u32 length) {
    return static_cast<u32>((position + 2 * s64(length)) % length);
}

// Returns the taps for each target pixel on an axis. Uses cubic convolution. `sharpness` is the negative of the
// parameter that is usually called `a`.
std::vector<Taps> MakeTaps(u32 targetLength, u32 sourceLength, f32 sharpness) {
    std::vector<Taps> taps(targetLength);
    for (u32 i = 0; i < targetLength; ++i) {
        // The centre of the target pixel, measured from the centre of the first source pixel.
        const f64 position = (i + 0.5) * sourceLength / targetLength - 0.5;
        const f64 pixelBefore = std::floor(position);
        const f32 t = static_cast<f32>(position - pixelBefore);
        taps[i].weight[0] = -sharpness * t * (1 - t) * (1 - t);
        taps[i].weight[1] = (2 - sharpness) * t * t * t + (sharpness - 3) * t * t + 1;
        taps[i].weight[2] = sharpness * t + (3 - 2 * sharpness) * t * t + (sharpness - 2) * t * t * t;
        taps[i].weight[3] = -sharpness * t * t * (1 - t);
        const s64 firstTap = static_cast<s64>(pixelBefore) - 1;
        for (s64 k = 0; k < 4; ++k)
            taps[i].index[k] = WrapPosition(firstTap + k, sourceLength);
    }
    return taps;
}

Channels Load(u32 pixel) {
    Bytes bytes;
    std::memcpy(&bytes, &pixel, sizeof bytes);
    return __builtin_convertvector(bytes, Channels);
}

u32 ToByte(f32 value) {
    return static_cast<u32>(std::lrintf(std::clamp(value, 0.0f, 255.0f)));
}

// Returns the weighted sum of 4 x 4 source pixels: the columns `column.index` in the rows `row.index`.
u32 ResamplePixel(const u32* source, u32 width, const Taps& column, const Taps& row) {
    Channels sum = {};
    Channels alphaWeightedSum = {};  // the same, with colours multiplied by the alpha of their pixel
    for (u32 y = 0; y < 4; ++y) {
        const u32* rowPixels = source + size_t(row.index[y]) * width;
        for (u32 x = 0; x < 4; ++x) {
            const Channels pixel = Load(rowPixels[column.index[x]]);
            const Channels part = pixel * (row.weight[y] * column.weight[x]);
            sum += part;
            alphaWeightedSum += part * pixel[3];
        }
    }
    const f32 alpha = std::clamp(sum[3], 0.0f, 255.0f);
    const u32 roundedAlpha = ToByte(alpha);
    // Colours are weighted by alpha unless the result is opaque or completely transparent.
    const bool isWeighted = roundedAlpha != 0 && roundedAlpha != 255;
    const Channels color = isWeighted ? alphaWeightedSum / alpha : sum;
    return roundedAlpha << 24 | ToByte(color[2]) << 16 | ToByte(color[1]) << 8 | ToByte(color[0]);
}

}  // namespace

void ImgScaleResample(u32* target, const ImgSize& targetSize, const u32* source, const ImgSize& sourceSize,
                      f32 sharpness) {
    ASSERT(std::isfinite(sharpness));
    const std::vector<Taps> columns = MakeTaps(targetSize.width, sourceSize.width, sharpness);
    const std::vector<Taps> rows = MakeTaps(targetSize.height, sourceSize.height, sharpness);
    for (const Taps& row : rows)
        for (const Taps& column : columns)
            *target++ = ResamplePixel(source, sourceSize.width, column, row);
}
