#include "Engine/Image/ImgDxt.h"

#include "Engine/Image/ImgAlpha.h"
#include "Engine/Image/ImgPrec.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

namespace {

constexpr u32 BLUE_FIELD = 0x001F;
constexpr u32 GREEN_FIELD = 0x07E0;
constexpr u32 RED_FIELD = 0xF800;
constexpr u32 TRANSPARENT = 3;          // the index that means it in three-colour mode
constexpr u32 GOOD_ERROR = 1u << 19;    // a mean distance for each texel that ends the search

struct Endpoints {
    u32 c0, c1;
};

u32 DxtYccToRgb(const u32* ycc) {
    const s64 y = ycc[0];
    const s64 cb = ycc[1];
    const s64 cr = ycc[2];
    const auto channel = [](s64 sum) { return static_cast<u32>(std::clamp<s64>(sum >> 32, 0, 255)); };
    const u32 red = channel(65536 * (y - 13209184) + 103197 * cr);
    const u32 green = channel(65536 * (y + 5498944) - 12272 * cb - 30688 * cr);
    const u32 blue = channel(65536 * (y - 15566416) + 121613 * cb);
    return red << 16 | green << 8 | blue;
}

constexpr u32 Widen565(u32 color) {
    return 0xFF000000 | u32(ImgPrecExpand5To8[color >> 11]) << 16 | u32(ImgPrecExpand6To8[color >> 5 & 63]) << 8 |
           ImgPrecExpand5To8[color & 31];
}

// The four colours that a pair of endpoints stands for.
void DecodePalette(u32* palette, u32 c0, u32 c1) {
    palette[0] = Widen565(c0);
    palette[1] = Widen565(c1);
    palette[2] = palette[3] = 0;
    for (u32 shift = 0; shift < 24; shift += 8) {
        const u32 a = palette[0] >> shift & 0xFF;
        const u32 b = palette[1] >> shift & 0xFF;
        palette[2] |= (c0 > c1 ? (2 * a + b + 1) / 3 : (a + b + 1) / 2) << shift;
        palette[3] |= (c0 > c1 ? (a + 2 * b + 1) / 3 : (a + b + 1) / 2) << shift;
    }
    palette[2] |= 0xFF000000;
    palette[3] |= c0 > c1 ? 0xFF000000 : 0;
}

// Eight texels at a time, half a block.
#pragma GCC diagnostic ignored "-Wpsabi"                // passed only between functions that are inlined
using Lanes = s32 __attribute__((vector_size(32)));
using RealLanes = f64 __attribute__((vector_size(64)));
#define DXT_INLINE [[gnu::always_inline]] inline

template <typename Vector> DXT_INLINE auto Sum(const Vector& lanes) {
    auto sum = lanes[0];
    for (u32 i = 1; i < 8; ++i)
        sum += lanes[i];
    return sum;
}

DXT_INLINE Lanes Magnitude(Lanes value) {
    const Lanes sign = value >> 31;
    return (value ^ sign) - sign;
}

// The scaled luminance and two colour differences in which the encoder measures; all are positive.
template <typename T> DXT_INLINE void DxtRgbToYcc(T argb, T* ycc) {
    const T red = argb >> 16 & 0xFF, green = argb >> 8 & 0xFF, blue = argb & 0xFF;
    ycc[0] = 13992 * red + 47053 * green + 4748 * blue;
    ycc[1] = 32897 * blue - 7540 * red - 25356 * green + 8388480;
    ycc[2] = 32897 * red - 29881 * green - 3015 * blue + 8388480;
}

// What the colour encoder works on: the texels that are not transparent.
struct Texels {
    struct Half {
        Lanes argb;
        Lanes opaque;                   // -1 or 0
        Lanes ycc[3];
    };
    Half halves[2];
    u32  count;
};

struct Fit {
    Endpoints ends{};
    u32 indices = 0;
    u32 error = ~0u;
    s32 sums[3] = {0, 0, 0};            // by how much the texels were missed: blue, green, red
};

// Opaque blocks have the larger colour first, the others must not.
void Order(Endpoints& ends, bool threeColors) {
    if ((ends.c0 < ends.c1) != threeColors)
        std::swap(ends.c0, ends.c1);
}

u32 ToInteger(f64 value) {
    return static_cast<u32>(std::clamp(value, 0.0, 4294967295.0));
}

// The line y = slope * x + intercept through the texels.
DXT_INLINE void DxtRegress(const Texels& texels, u32 x, u32 y, f64& slope, f64& intercept) {
    f64 sumX = 0, sumY = 0, squares = 0, products = 0;
    for (const Texels::Half& half : texels.halves) {
        sumX += Sum(half.ycc[x] & half.opaque);
        sumY += Sum(half.ycc[y] & half.opaque);
    }
    const f64 mean = sumX / texels.count;
    for (const Texels::Half& half : texels.halves) {
        const RealLanes distance = (__builtin_convertvector(half.ycc[x], RealLanes) - mean) *
                                   __builtin_convertvector(half.opaque & 1, RealLanes);
        squares += Sum(distance * distance);
        products += Sum(distance * __builtin_convertvector(half.ycc[y], RealLanes));
    }
    const bool isSteep = squares < 1 || std::abs(products / squares) > 100;
    slope = isSteep ? 0 : products / squares;
    intercept = (sumY - sumX * slope) / texels.count;
}

// The first pair: the ends of the line along which the texels spread most.
DXT_INLINE Endpoints DxtFitEndpoints(const Texels& texels) {
    u32 low[3], high[3];
    for (u32 c = 0; c < 3; ++c) {
        s32 min = 0x7FFFFFFF, max = 0;
        for (const Texels::Half& half : texels.halves) {
            const Lanes least = half.ycc[c] | (~half.opaque & 0x7FFFFFFF), most = half.ycc[c] & half.opaque;
            for (u32 i = 0; i < 8; ++i) {
                min = std::min(min, least[i]);
                max = std::max(max, most[i]);
            }
        }
        low[c] = static_cast<u32>(min);
        high[c] = static_cast<u32>(max);
    }
    const u32 rangeY = 2 * (high[0] - low[0]);
    const u32 rangeCb = high[1] - low[1];
    const u32 rangeCr = high[2] - low[2];
    const u32 principal = rangeCb > rangeY && rangeCb >= rangeCr ? 1 : rangeCr > rangeY && rangeCr > rangeCb ? 2 : 0;

    u32 ends[2][3];
    for (u32 c = 0; c < 3; ++c) {
        f64 slope = 1, intercept = 0;
        if (c != principal)
            DxtRegress(texels, principal, c, slope, intercept);
        ends[0][c] = ToInteger(slope * low[principal] + intercept);
        ends[1][c] = ToInteger(slope * high[principal] + intercept);
    }

    const u32 down = DxtYccToRgb(ends[0]);
    const u32 up = DxtYccToRgb(ends[1]);
    const auto field = [](u32 color, u32 shift, u32 steps, u32 rounding) {
        return ((color >> shift & 0xFF) * steps + rounding) / 255;
    };
    Endpoints pair{field(down, 16, 31, 0) << 11 | field(down, 8, 63, 0) << 5 | field(down, 0, 31, 0),
                   field(up, 16, 31, 254) << 11 | field(up, 8, 63, 254) << 5 | field(up, 0, 31, 254)};
    if (pair.c0 == pair.c1) {
        if ((pair.c1 & BLUE_FIELD) == BLUE_FIELD)
            --pair.c0;
        else
            ++pair.c1;
    }
    Order(pair, texels.count < 16);
    return pair;
}

void DxtBuildPalette(u32* palette, const Endpoints& ends, bool threeColors) {
    ASSERT(ends.c0 == ends.c1 || (ends.c0 < ends.c1) == threeColors);
    DecodePalette(palette, ends.c0, ends.c1);
}

// Each texel takes the nearest colour of the palette. Indices and sums are only reckoned for a fit that beats the best.
DXT_INLINE bool DxtChooseIndices(const Texels& texels, const Endpoints& ends, Fit& best) {
    const bool threeColors = texels.count < 16;
    u32 palette[4];
    DxtBuildPalette(palette, ends, threeColors);

    s32 colors[4][3];
    for (u32 j = 0; j < 4; ++j)
        DxtRgbToYcc(s32(palette[j]), colors[j]);

    Lanes index[2], taken[2];
    u32 error = 0;
    for (u32 h = 0; h < 2; ++h) {
        const Texels::Half& half = texels.halves[h];
        Lanes nearest = Lanes{} + 0x7FFFFFFF;
        for (u32 j = 0; j < (threeColors ? 3u : 4u); ++j) {
            const Lanes distance = 2 * Magnitude(half.ycc[0] - colors[j][0]) + Magnitude(half.ycc[1] - colors[j][1]) +
                                   Magnitude(half.ycc[2] - colors[j][2]);
            const Lanes isNearer = distance < nearest;
            nearest = isNearer ? distance : nearest;
            index[h] = isNearer ? Lanes{} + s32(j) : index[h];
            taken[h] = isNearer ? Lanes{} + s32(palette[j]) : taken[h];
        }
        error += static_cast<u32>(Sum(nearest & half.opaque));
    }
    if (error >= best.error)
        return false;

    best = {ends, 0, error, {0, 0, 0}};
    for (u32 h = 0; h < 2; ++h) {
        const Texels::Half& half = texels.halves[h];
        index[h] = (index[h] & half.opaque) | (~half.opaque & s32(TRANSPARENT));
        for (u32 i = 0; i < 8; ++i)
            best.indices |= static_cast<u32>(index[h][i]) << (16 * h + 2 * i);
        for (u32 channel = 0; channel < 3; ++channel) {
            const u32 shift = 8 * channel;
            const Lanes missed = (half.argb >> shift & 0xFF) - (taken[h] >> shift & 0xFF);
            best.sums[channel] += Sum((missed << 24 >> 24) & half.opaque);      // as signed bytes
        }
    }
    return true;
}

constexpr u32 NUDGES = 6;

// Moves one channel of one endpoint a step towards where the texels were missed.
Endpoints DxtNudgeEndpoint(u32 step, const Fit& best, bool threeColors) {
    constexpr u32 fields[3] = {BLUE_FIELD, GREEN_FIELD, RED_FIELD};
    constexpr u32 ones[3] = {0x0001, 0x0020, 0x0800};
    const u32 channel = step / 2;
    Endpoints ends = best.ends;
    u32& end = step % 2 ? ends.c1 : ends.c0;
    const u32 moved = best.sums[channel] > 0 ? end + ones[channel] : end - ones[channel];
    end = (end & ~fields[channel]) | (moved & fields[channel]);
    if (ends.c0 != ends.c1)
        Order(ends, threeColors);
    return ends;
}

// Texels below the threshold are transparent.
void DxtEncodeColor(u32* out, const u32* argb, u32 threshold) {
    Texels texels;
    texels.count = 0;
    for (u32 h = 0; h < 2; ++h) {
        Texels::Half& half = texels.halves[h];
        std::memcpy(&half.argb, argb + 8 * h, sizeof half.argb);
        half.opaque = (half.argb >> 24 & 0xFF) >= s32(threshold);
        texels.count += static_cast<u32>(-Sum(half.opaque));
        DxtRgbToYcc(half.argb, half.ycc);
    }
    if (texels.count == 0) {
        const u32 color = ImgPackRgb565(argb[0] >> 16 & 0xFF, argb[0] >> 8 & 0xFF, argb[0] & 0xFF);
        const Endpoints ends = color ? Endpoints{color - 1, color} : Endpoints{0, 1};
        out[0] = ends.c0 | ends.c1 << 16;
        out[1] = ~0u;
        return;
    }
    const bool threeColors = texels.count < 16;
    Fit best;
    Endpoints ends = DxtFitEndpoints(texels);
    for (u32 step = 0;; ++step) {
        if (DxtChooseIndices(texels, ends, best)) {
            if (best.error < texels.count * GOOD_ERROR)
                break;
            if (step > 0)
                --step;
        }
        if (step >= NUDGES)
            break;
        ends = DxtNudgeEndpoint(step, best, threeColors);
    }
    out[0] = best.ends.c0 | best.ends.c1 << 16;
    out[1] = best.indices;
}

void Premultiply(u32* texels) {
    for (u32 i = 0; i < 16; ++i) {
        const u32 alpha = texels[i] >> 24;
        u32 color = alpha << 24;
        for (u32 shift = 0; shift < 24; shift += 8)
            color |= ((texels[i] >> shift & 0xFF) * alpha + 128) / 255 << shift;
        texels[i] = color;
    }
}

u32 DivideByAlpha(u32 texel, u32 alpha) {
    u32 color = alpha << 24;
    for (u32 shift = 0; shift < 24; shift += 8)
        color |= std::min(255u, ((texel >> shift & 0xFF) * 255 + alpha / 2) / alpha) << shift;
    return color;
}

}  // namespace

void DxtEncodeBlock(u32* out, u32& count, u32* texels, DxtLayout layout, DxtAlphaMode mode) {
    count = 0;
    if (mode == DXT_ALPHA_INTENSITY) {
        for (u32 i = 0; i < 16; ++i) {
            const u32 largest = std::max({texels[i] >> 16 & 0xFF, texels[i] >> 8 & 0xFF, texels[i] & 0xFF});
            texels[i] = (texels[i] & 0xFFFFFF) | largest << 24;
        }
    }
    if (layout == DXT_LAYOUT_EXPLICIT) {
        DxtPackAlpha4(out, texels);
        count = 2;
    } else if (layout == DXT_LAYOUT_INTERPOLATED) {
        DxtPackAlpha8(out, texels);
        count = 2;
    }
    if (mode == DXT_ALPHA_ONLY)
        return;

    if (mode != DXT_ALPHA_STRAIGHT) {
        // The colour has to fit the alpha that the decoder will see.
        if (layout == DXT_LAYOUT_EXPLICIT)
            DxtUnpackAlpha4(texels, out);
        else if (layout == DXT_LAYOUT_INTERPOLATED)
            DxtUnpackAlpha8(texels, out);
        if (mode == DXT_ALPHA_PREMULTIPLIED) {
            Premultiply(texels);
        } else {
            for (u32 i = 0; i < 16; ++i)
                texels[i] = texels[i] >> 24 ? DivideByAlpha(texels[i], texels[i] >> 24) : 0;
        }
    }
    DxtEncodeColor(out + count, texels, layout == DXT_LAYOUT_COLOR ? 128 : 0);
    count += 2;
}

void DxtDecodeBlock(u32* texels, const u32* block, DxtLayout layout, DxtAlphaMode mode) {
    ASSERT(layout >= DXT_LAYOUT_COLOR && layout <= DXT_LAYOUT_INTERPOLATED);
    if (mode == DXT_ALPHA_ONLY) {
        std::fill_n(texels, 16, 0);
    } else {
        const u32* colors = layout == DXT_LAYOUT_COLOR ? block : block + 2;
        u32 palette[4];
        DecodePalette(palette, colors[0] & 0xFFFF, colors[0] >> 16);
        for (u32 i = 0; i < 16; ++i)
            texels[i] = palette[colors[1] >> (2 * i) & 3];
    }
    if (layout == DXT_LAYOUT_EXPLICIT)
        DxtUnpackAlpha4(texels, block);
    else if (layout == DXT_LAYOUT_INTERPOLATED)
        DxtUnpackAlpha8(texels, block);

    if (mode == DXT_ALPHA_PREMULTIPLIED) {
        for (u32 i = 0; i < 16; ++i) {
            if (texels[i] >> 24)
                texels[i] = DivideByAlpha(texels[i], texels[i] >> 24);
        }
    } else if (mode == DXT_ALPHA_INTENSITY) {
        Premultiply(texels);
        for (u32 i = 0; i < 16; ++i)
            texels[i] |= 0xFF000000;
    }
}

void DxtPackAlpha4(u32* out, const u32* texels) {
    out[0] = out[1] = 0;
    for (u32 i = 0; i < 16; ++i)
        out[i / 8] |= ImgAlphaToWeight(texels[i] >> 24) << (4 * (i % 8));
}

void DxtPackAlpha8(u32* out, const u32* texels) {
    // The ends without 0 and 255, which the six-value mode has codes for, and with them.
    u32 low = 255;
    u32 high = 0;
    bool hasZero = false;
    bool hasFull = false;
    for (u32 i = 0; i < 16; ++i) {
        const u32 alpha = texels[i] >> 24;
        hasZero |= alpha == 0;
        hasFull |= alpha == 255;
        if (alpha != 0)
            low = std::min(low, alpha);
        if (alpha != 255)
            high = std::max(high, alpha);
    }
    const u32 lowest = hasZero ? 0 : low;
    const u32 highest = hasFull ? 255 : high;

    u64 codes = 0;
    u32 a0, a1;
    if (low < high && 5 * (highest - lowest) <= 7 * (high - low)) {
        constexpr u8 order[8] = {1, 7, 6, 5, 4, 3, 2, 0};
        a0 = highest;
        a1 = lowest;
        const u32 range = a0 - a1;
        for (u32 i = 16; i-- > 0;) {
            const u32 position = ((texels[i] >> 24) + range / 14 - a1) * 7 / range;
            ASSERT(position < 8);
            codes = codes << 3 | order[position];
        }
    } else {
        constexpr u8 order[6] = {0, 2, 3, 4, 5, 1};
        a0 = std::min(low, 254u);
        a1 = std::max(high, a0 + 1);
        const u32 range = a1 - a0;
        for (u32 i = 16; i-- > 0;) {
            const u32 alpha = texels[i] >> 24;
            u32 code = alpha == 0 ? 6 : 7;
            if (alpha != 0 && alpha != 255) {
                const u32 position = (alpha + range / 10 - a0) * 5 / range;
                ASSERT(position < 6);
                code = order[position];
            }
            codes = codes << 3 | code;
        }
    }
    out[0] = a0 | a1 << 8 | static_cast<u32>(codes) << 16;
    out[1] = static_cast<u32>(codes >> 16);
}

void DxtUnpackAlpha4(u32* texels, const u32* block) {
    for (u32 i = 0; i < 16; ++i)
        texels[i] = (texels[i] & 0xFFFFFF) | ImgAlphaNibble[block[i / 8] >> (4 * (i % 8)) & 15];
}

void DxtUnpackAlpha8(u32* texels, const u32* block) {
    const u32 a0 = block[0] & 0xFF;
    const u32 a1 = block[0] >> 8 & 0xFF;
    u32 alphas[8] = {a0 << 24, a1 << 24, 0, 0, 0, 0, 0, 255u << 24};
    if (a0 > a1) {
        for (u32 i = 2; i < 8; ++i)
            alphas[i] = ((8 - i) * a0 + (i - 1) * a1 + 3) / 7 << 24;
    } else {
        for (u32 i = 2; i < 6; ++i)
            alphas[i] = ((6 - i) * a0 + (i - 1) * a1 + 2) / 5 << 24;
    }
    u64 codes = (u64(block[1]) << 32 | block[0]) >> 16;
    for (u32 i = 0; i < 16; ++i, codes >>= 3)
        texels[i] = (texels[i] & 0xFFFFFF) | alphas[codes & 7];
}

void DxtEncodeSolidBlock(u32* out, u32 color, bool threeColorAllowed) {
    // Every channel lies between two codes; the endpoints take one each, so that the steps between them help.
    constexpr u32 shifts[3] = {0, 5, 11};
    u32 ends[2] = {0, 0};
    u32 sum = 0;
    u32 mixed = 0;
    for (u32 channel = 0; channel < 3; ++channel) {
        const u32 value = color >> (8 * channel) & 0xFF;
        const bool isGreen = channel == 1;
        const u32 code = isGreen ? (value - value / 64) / 4 : (value - value / 32) / 8;
        const auto widen = [&](u32 v) -> u32 { return isGreen ? 4 * v + v / 16 : 8 * v + v / 4; };
        const u32 twelfths = 12 * (value - widen(code)) / (widen(code + 1) - widen(code));
        u32 first = code;
        u32 second = code;
        if (twelfths >= 10) {
            first = second = code + 1;
        } else if (twelfths >= 6) {
            first = code + 1;
        } else if (twelfths >= 2) {
            second = code + 1;
        }
        if (first != second) {
            sum += first == code ? twelfths : 12 - twelfths;
            ++mixed;
        }
        ends[0] |= first << shifts[channel];
        ends[1] |= second << shifts[channel];
    }

    u32 position = mixed ? (sum + mixed / 2) / mixed : 0;  // from the first endpoint to the second
    const bool threeColors = threeColorAllowed && (mixed == 0 || position == 5 || position == 6);
    if (mixed == 0 && !threeColors) {
        if (ends[1] == 0xFFFF) {
            --ends[0];
            position = 12;
        } else {
            ++ends[1];
            position = 0;
        }
    }
    if (threeColors != (ends[0] <= ends[1])) {
        std::swap(ends[0], ends[1]);
        position = 12 - position;
    }
    u32 index = 2;
    if (!threeColors)
        index = position < 2 ? 0 : position < 6 ? 2 : position < 10 ? 3 : 1;
    out[0] = ends[0] | ends[1] << 16;
    out[1] = index * 0x55555555;
}

void DxtSolidAlphaBlock(u32* out, u32 alpha) {
    ASSERT(alpha < 256);
    out[0] = alpha | alpha << 8;
    out[1] = 0;
}
