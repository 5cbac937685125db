#include "Engine/Image/ImgScale.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

namespace {

// Blue, green, red and alpha of a pixel, worked on together.
using Channels = f32 __attribute__((vector_size(16)));
using Bytes = u8 __attribute__((vector_size(4)));

// The four source pixels along one axis that a target pixel is made of.
struct Taps {
    u32 index[4];
    f32 weight[4];
};

std::vector<Taps> MakeTaps(u32 target, u32 source, f32 a) {
    std::vector<Taps> taps(target);
    for (u32 i = 0; i < target; ++i) {
        const f64 position = (i + 0.5) * source / target - 0.5;
        const f64 first = std::floor(position);
        const f32 t = static_cast<f32>(position - first);
        taps[i].weight[0] = -a * t * (1 - t) * (1 - t);
        taps[i].weight[1] = (2 - a) * t * t * t + (a - 3) * t * t + 1;
        taps[i].weight[2] = a * t + (3 - 2 * a) * t * t + (a - 2) * t * t * t;
        taps[i].weight[3] = -a * t * t * (1 - t);
        for (s64 k = 0; k < 4; ++k)
            taps[i].index[k] = static_cast<u32>((static_cast<s64>(first) + k - 1 + 2 * s64(source)) % source);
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

u32 Resample(const u32* source, u32 width, const Taps& column, const Taps& row) {
    Channels plain = {};
    Channels weighted = {};  // by the alpha of each pixel
    for (u32 y = 0; y < 4; ++y) {
        const u32* line = source + size_t(row.index[y]) * width;
        for (u32 x = 0; x < 4; ++x) {
            const Channels pixel = Load(line[column.index[x]]);
            const Channels part = pixel * (row.weight[y] * column.weight[x]);
            plain += part;
            weighted += part * pixel[3];
        }
    }
    const f32 alpha = std::clamp(plain[3], 0.0f, 255.0f);
    const u32 stored = ToByte(alpha);
    const Channels color = stored == 0 || stored == 255 ? plain : weighted / alpha;
    return stored << 24 | ToByte(color[2]) << 16 | ToByte(color[1]) << 8 | ToByte(color[0]);
}

}  // namespace

void ImgScaleResample(u32* target, const ImgSize& targetSize, const u32* source, const ImgSize& sourceSize,
                      f32 sharpness) {
    ASSERT(std::isfinite(sharpness));
    const std::vector<Taps> columns = MakeTaps(targetSize.width, sourceSize.width, sharpness);
    const std::vector<Taps> rows = MakeTaps(targetSize.height, sourceSize.height, sharpness);
    for (const Taps& row : rows)
        for (const Taps& column : columns)
            *target++ = Resample(source, sourceSize.width, column, row);
}
