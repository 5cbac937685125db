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
constexpr u32 TRANSPARENT_INDEX = 3;    // in blocks with three colours
constexpr u32 GOOD_ERROR = 1u << 19;    // the search ends when the mean error of a texel is smaller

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

// Calculates the four colours of a block from its two endpoints. With three colours, the last one is transparent.
void DecodePalette(u32* palette, u32 c0, u32 c1) {
    const bool hasFourColors = c0 > c1;
    palette[0] = Widen565(c0);
    palette[1] = Widen565(c1);
    palette[2] = 0xFF000000;
    palette[3] = hasFourColors ? 0xFF000000 : 0;
    for (u32 shift = 0; shift < 24; shift += 8) {
        const u32 first = palette[0] >> shift & 0xFF;
        const u32 second = palette[1] >> shift & 0xFF;
        if (hasFourColors) {
            palette[2] |= (2 * first + second + 1) / 3 << shift;
            palette[3] |= (first + 2 * second + 1) / 3 << shift;
        } else {
            const u32 average = (first + second + 1) / 2;
            palette[2] |= average << shift;
            palette[3] |= average << shift;
        }
    }
}

// The encoder processes eight texels at a time, half a block.
#pragma GCC diagnostic ignored "-Wpsabi"                // the ABI doesn't matter: only inlined functions take vectors
using Lanes = s32 __attribute__((vector_size(32)));
using DoubleLanes = f64 __attribute__((vector_size(64)));
#define DXT_INLINE [[gnu::always_inline]] inline

template <typename Vector> DXT_INLINE auto Sum(const Vector& lanes) {
    auto sum = lanes[0];
    for (u32 i = 1; i < 8; ++i)
        sum += lanes[i];
    return sum;
}

DXT_INLINE Lanes Abs(Lanes value) {
    const Lanes sign = value >> 31;
    return (value ^ sign) - sign;
}

// The encoder compares colours by their luminance and two colour differences. All three are scaled, and are never
// negative.
template <typename T> DXT_INLINE void DxtRgbToYcc(T argb, T* ycc) {
    const T red = argb >> 16 & 0xFF, green = argb >> 8 & 0xFF, blue = argb & 0xFF;
    ycc[0] = 13992 * red + 47053 * green + 4748 * blue;
    ycc[1] = 32897 * blue - 7540 * red - 25356 * green + 8388480;
    ycc[2] = 32897 * red - 29881 * green - 3015 * blue + 8388480;
}

// The texels of a block. The colour encoder ignores the transparent ones.
struct Texels {
    struct Half {
        Lanes argb;
        Lanes opaque;                   // -1 (all bits are set) if the texel is opaque, otherwise 0
        Lanes ycc[3];
    };
    Half halves[2];
    u32  opaqueCount;
};

// A pair of endpoints and how well it fits the texels.
struct Fit {
    Endpoints endpoints{};
    u32 indices = 0;
    u32 error = ~0u;
    s32 channelErrors[3] = {0, 0, 0};    // of blue, green and red, summed over all texels
};

// With four colours, the larger endpoint must come first; with three colours, the smaller one.
void SortEndpoints(Endpoints& endpoints, bool hasThreeColors) {
    if ((endpoints.c0 < endpoints.c1) != hasThreeColors)
        std::swap(endpoints.c0, endpoints.c1);
}

u32 ToInteger(f64 value) {
    return static_cast<u32>(std::clamp(value, 0.0, 4294967295.0));
}

DXT_INLINE DoubleLanes ToDouble(Lanes lanes) {
    return __builtin_convertvector(lanes, DoubleLanes);
}

// Fits the line y = slope * x + intercept to the opaque texels, by linear regression. `x` and `y` are indices of
// channels.
DXT_INLINE void DxtRegress(const Texels& texels, u32 x, u32 y, f64& slope, f64& intercept) {
    f64 sumX = 0, sumY = 0, squares = 0, products = 0;
    for (const Texels::Half& half : texels.halves) {
        sumX += Sum(half.ycc[x] & half.opaque);
        sumY += Sum(half.ycc[y] & half.opaque);
    }
    const f64 mean = sumX / texels.opaqueCount;
    for (const Texels::Half& half : texels.halves) {
        const DoubleLanes isOpaque = ToDouble(half.opaque & 1);
        const DoubleLanes distance = (ToDouble(half.ycc[x]) - mean) * isOpaque;
        squares += Sum(distance * distance);
        products += Sum(distance * ToDouble(half.ycc[y]));
    }
    // If `x` hardly differs between the texels, it says nothing about `y`. The line is level then.
    const bool isUnreliable = squares < 1 || std::abs(products / squares) > 100;
    slope = isUnreliable ? 0 : products / squares;
    intercept = (sumY - sumX * slope) / texels.opaqueCount;
}

// Finds the smallest and the largest value of a channel.
DXT_INLINE void FindRange(const Texels& texels, u32 channel, u32& low, u32& high) {
    s32 lowest = 0x7FFFFFFF, highest = 0;
    for (const Texels::Half& half : texels.halves) {
        // Transparent texels get values that change neither the minimum nor the maximum.
        const Lanes lowValues = half.ycc[channel] | (~half.opaque & 0x7FFFFFFF);
        const Lanes highValues = half.ycc[channel] & half.opaque;
        for (u32 i = 0; i < 8; ++i) {
            lowest = std::min(lowest, lowValues[i]);
            highest = std::max(highest, highValues[i]);
        }
    }
    low = static_cast<u32>(lowest);
    high = static_cast<u32>(highest);
}

// Returns the channel in which the texels differ most. The luminance counts double, as in DxtFindNearestColors.
u32 FindPrincipalChannel(const u32* low, const u32* high) {
    const u32 rangeY = 2 * (high[0] - low[0]);
    const u32 rangeCb = high[1] - low[1];
    const u32 rangeCr = high[2] - low[2];
    if (rangeCb > rangeY && rangeCb >= rangeCr)
        return 1;
    if (rangeCr > rangeY && rangeCr > rangeCb)
        return 2;
    return 0;
}

constexpr u32 ROUND_DOWN = 0;
constexpr u32 ROUND_UP = 254;

// Converts a colour to RGB 565.
u32 PackRounded565(u32 color, u32 rounding) {
    const u32 red = ((color >> 16 & 0xFF) * 31 + rounding) / 255;
    const u32 green = ((color >> 8 & 0xFF) * 63 + rounding) / 255;
    const u32 blue = ((color & 0xFF) * 31 + rounding) / 255;
    return red << 11 | green << 5 | blue;
}

// Changes the blue of one of two equal endpoints, which would leave only one colour to choose from.
void ChangeEqualEndpoint(Endpoints& endpoints) {
    if ((endpoints.c1 & BLUE_FIELD) == BLUE_FIELD)
        --endpoints.c0;
    else
        ++endpoints.c1;
}

// Finds the first endpoints to try: the ends of a line through the texels, along the channel in which they differ most.
DXT_INLINE Endpoints DxtFitEndpoints(const Texels& texels) {
    u32 low[3], high[3];
    for (u32 channel = 0; channel < 3; ++channel)
        FindRange(texels, channel, low[channel], high[channel]);
    const u32 principal = FindPrincipalChannel(low, high);

    u32 lowYcc[3], highYcc[3];
    for (u32 channel = 0; channel < 3; ++channel) {
        f64 slope = 1, intercept = 0;
        if (channel != principal)
            DxtRegress(texels, principal, channel, slope, intercept);
        lowYcc[channel] = ToInteger(slope * low[principal] + intercept);
        highYcc[channel] = ToInteger(slope * high[principal] + intercept);
    }

    Endpoints endpoints{PackRounded565(DxtYccToRgb(lowYcc), ROUND_DOWN),
                        PackRounded565(DxtYccToRgb(highYcc), ROUND_UP)};
    if (endpoints.c0 == endpoints.c1)
        ChangeEqualEndpoint(endpoints);
    const bool hasThreeColors = texels.opaqueCount < 16;
    SortEndpoints(endpoints, hasThreeColors);
    return endpoints;
}

void DxtBuildPalette(u32* palette, const Endpoints& endpoints, bool hasThreeColors) {
    ASSERT(endpoints.c0 == endpoints.c1 || (endpoints.c0 < endpoints.c1) == hasThreeColors);
    DecodePalette(palette, endpoints.c0, endpoints.c1);
}

// The colour of the palette that is nearest to each texel, for both halves of a block.
struct NearestColors {
    Lanes indices[2];
    Lanes colors[2];
    u32   error = 0;  // the sum of the distances
};

// Finds the colour of the palette that is nearest to each texel. Differences in luminance (channel 0) count double.
DXT_INLINE void DxtFindNearestColors(const Texels& texels, const u32* palette, u32 colorCount, NearestColors& result) {
    s32 paletteYcc[4][3];
    for (u32 i = 0; i < 4; ++i)
        DxtRgbToYcc(s32(palette[i]), paletteYcc[i]);
    for (u32 h = 0; h < 2; ++h) {
        const Texels::Half& half = texels.halves[h];
        Lanes minDistance = Lanes{} + 0x7FFFFFFF;
        for (u32 i = 0; i < colorCount; ++i) {
            const s32* color = paletteYcc[i];
            const Lanes distance =
                2 * Abs(half.ycc[0] - color[0]) + Abs(half.ycc[1] - color[1]) + Abs(half.ycc[2] - color[2]);
            const Lanes isNearer = distance < minDistance;
            minDistance = isNearer ? distance : minDistance;
            result.indices[h] = isNearer ? Lanes{} + s32(i) : result.indices[h];
            result.colors[h] = isNearer ? Lanes{} + s32(palette[i]) : result.colors[h];
        }
        result.error += static_cast<u32>(Sum(minDistance & half.opaque));
    }
}

// Packs the indices of a block. Also sums up, for each channel, the differences between the texels and the palette
// colours that were chosen for them.
DXT_INLINE Fit DxtMakeFit(const Texels& texels, const Endpoints& endpoints, const NearestColors& nearest) {
    Fit fit = {endpoints, 0, nearest.error, {0, 0, 0}};
    for (u32 h = 0; h < 2; ++h) {
        const Texels::Half& half = texels.halves[h];
        const Lanes indices = (nearest.indices[h] & half.opaque) | (~half.opaque & s32(TRANSPARENT_INDEX));
        for (u32 i = 0; i < 8; ++i)
            fit.indices |= static_cast<u32>(indices[i]) << (16 * h + 2 * i);
        for (u32 channel = 0; channel < 3; ++channel) {
            const u32 shift = 8 * channel;
            const Lanes channelError = (half.argb >> shift & 0xFF) - (nearest.colors[h] >> shift & 0xFF);
            // Only the low byte of an error is used, with its sign, so 200 counts as -56. Textures have always been
            // encoded like this, and must keep looking the same. If an endpoint moves in the wrong direction because of
            // this, the result isn't an improvement and is rejected.
            fit.channelErrors[channel] += Sum((channelError << 24 >> 24) & half.opaque);
        }
    }
    return fit;
}

// Assigns the nearest colour of the palette to each texel. Replaces the best fit and returns true if the new one has a
// smaller error.
DXT_INLINE bool DxtChooseIndices(const Texels& texels, const Endpoints& endpoints, Fit& best) {
    const bool hasThreeColors = texels.opaqueCount < 16;
    u32 palette[4];
    DxtBuildPalette(palette, endpoints, hasThreeColors);
    NearestColors nearest = {};
    DxtFindNearestColors(texels, palette, hasThreeColors ? 3 : 4, nearest);
    if (nearest.error >= best.error)
        return false;
    best = DxtMakeFit(texels, endpoints, nearest);
    return true;
}

constexpr u32 NUDGE_COUNT = 6;

// Moves one channel of one endpoint by one step, in the direction in which it reduces the error. Nudges 0 and 1 move
// the blue of c0 and c1, 2 and 3 their green, 4 and 5 their red.
Endpoints DxtNudgeEndpoint(u32 nudge, const Fit& best, bool hasThreeColors) {
    constexpr u32 channelMasks[3] = {BLUE_FIELD, GREEN_FIELD, RED_FIELD};
    constexpr u32 channelUnits[3] = {0x0001, 0x0020, 0x0800};
    const u32 channel = nudge / 2;
    const u32 mask = channelMasks[channel];
    const u32 unit = channelUnits[channel];
    Endpoints endpoints = best.endpoints;
    u32& endpoint = nudge % 2 ? endpoints.c1 : endpoints.c0;
    const u32 moved = best.channelErrors[channel] > 0 ? endpoint + unit : endpoint - unit;
    // The mask protects the other channels. A channel that leaves its range wraps around.
    endpoint = (endpoint & ~mask) | (moved & mask);
    if (endpoints.c0 != endpoints.c1)
        SortEndpoints(endpoints, hasThreeColors);
    return endpoints;
}

// Writes a colour block in which all texels are transparent. The first endpoint is smaller than the second, which
// selects the mode with three colours. The second one is the given colour, or almost black if that is black.
void EncodeTransparentColor(u32* block, u32 argb) {
    const u32 color = ImgPackRgb565(argb >> 16 & 0xFF, argb >> 8 & 0xFF, argb & 0xFF);
    const Endpoints endpoints = color ? Endpoints{color - 1, color} : Endpoints{0, 1};
    block[0] = endpoints.c0 | endpoints.c1 << 16;
    block[1] = ~0u;
}

// Encodes a colour block. Texels whose alpha is below the threshold become transparent.
void DxtEncodeColor(u32* block, const u32* argb, u32 alphaThreshold) {
    Texels texels;
    texels.opaqueCount = 0;
    for (u32 h = 0; h < 2; ++h) {
        Texels::Half& half = texels.halves[h];
        std::memcpy(&half.argb, argb + 8 * h, sizeof half.argb);
        half.opaque = (half.argb >> 24 & 0xFF) >= s32(alphaThreshold);
        texels.opaqueCount += static_cast<u32>(-Sum(half.opaque));  // each opaque texel is -1
        DxtRgbToYcc(half.argb, half.ycc);
    }
    if (texels.opaqueCount == 0)
        return EncodeTransparentColor(block, argb[0]);

    const bool hasThreeColors = texels.opaqueCount < 16;
    Fit best;
    DxtChooseIndices(texels, DxtFitEndpoints(texels), best);
    // Try different nudges one after another. If one of them is an improvement, try it again.
    for (u32 nudge = 0; nudge < NUDGE_COUNT && best.error >= texels.opaqueCount * GOOD_ERROR;) {
        const bool isBetter = DxtChooseIndices(texels, DxtNudgeEndpoint(nudge, best, hasThreeColors), best);
        if (!isBetter)
            ++nudge;
    }
    block[0] = best.endpoints.c0 | best.endpoints.c1 << 16;
    block[1] = best.indices;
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

// `codes` has 3 bits for each texel, the first texel in the lowest bits.
struct AlphaBlock {
    u32 a0, a1;
    u64 codes = 0;
};

// Encodes alpha values from `min` to `max` with six steps between a0 and a1.
AlphaBlock PackSixSteps(const u32* texels, u32 min, u32 max) {
    constexpr u8 codeByStep[8] = {1, 7, 6, 5, 4, 3, 2, 0};  // from a1 up to a0
    AlphaBlock block = {max, min};
    const u32 range = max - min;
    for (u32 i = 16; i-- > 0;) {
        // Round to the nearest step, which is range / 7 high.
        const u32 step = ((texels[i] >> 24) + range / 14 - min) * 7 / range;
        ASSERT(step < 8);
        block.codes = block.codes << 3 | codeByStep[step];
    }
    return block;
}

// Encodes alpha values with four steps between a0 and a1. The values 0 and 255 have their own codes, so `innerMin` and
// `innerMax` are the limits of the other values.
AlphaBlock PackFourSteps(const u32* texels, u32 innerMin, u32 innerMax) {
    constexpr u32 zeroCode = 6;
    constexpr u32 fullCode = 7;
    constexpr u8 codeByStep[6] = {0, 2, 3, 4, 5, 1};  // from a0 up to a1
    AlphaBlock block;
    // Keep a0 smaller than a1, even if there is only one inner value or none: that selects this mode, and `range` must
    // not be 0.
    block.a0 = std::min(innerMin, 254u);
    block.a1 = std::max(innerMax, block.a0 + 1);
    const u32 range = block.a1 - block.a0;
    for (u32 i = 16; i-- > 0;) {
        const u32 alpha = texels[i] >> 24;
        u32 code;
        if (alpha == 0) {
            code = zeroCode;
        } else if (alpha == 255) {
            code = fullCode;
        } else {
            // Round to the nearest step, which is range / 5 high.
            const u32 step = (alpha + range / 10 - block.a0) * 5 / range;
            ASSERT(step < 6);
            code = codeByStep[step];
        }
        block.codes = block.codes << 3 | code;
    }
    return block;
}

// How the endpoints of a solid block represent one channel of its colour.
struct SolidChannel {
    u32 first, second;      // the values of both endpoints
    u32 position;           // of the colour, in twelfths of the way from the first endpoint to the second
};

// Returns the endpoints for a channel. The value is between two that RGB 565 can store. Unless it is very close to one
// of them, one endpoint gets the lower value and the other the upper one, because the colours between the endpoints
// come closer to it. The first endpoint is the nearer one.
SolidChannel FitSolidChannel(u32 value, bool isGreen) {
    constexpr u32 wholeWay = 12;        // twelfths can express both thirds and halves
    constexpr u32 veryClose = 2;
    // Convert between 8 bits and the 6 or 5 bits of a channel. Narrowing rounds down.
    const auto widen = [&](u32 v) -> u32 { return isGreen ? 4 * v + v / 16 : 8 * v + v / 4; };
    const auto narrow = [&](u32 v) -> u32 { return isGreen ? (v - v / 64) / 4 : (v - v / 32) / 8; };
    const u32 lower = narrow(value), upper = lower + 1;
    // How far `value` is on the way from the lower to the upper value, in twelfths.
    const u32 position = wholeWay * (value - widen(lower)) / (widen(upper) - widen(lower));
    if (position < veryClose)
        return {.first = lower, .second = lower, .position = 0};
    if (position >= wholeWay - veryClose)
        return {.first = upper, .second = upper, .position = 0};
    const bool isNearerToLower = position < wholeWay / 2;
    if (isNearerToLower)
        return {.first = lower, .second = upper, .position = position};
    return {.first = upper, .second = lower, .position = wholeWay - position};
}

// The endpoints of a solid block, and the position of its colour in twelfths of the way from the first to the second.
struct SolidFit {
    u32 c0 = 0;
    u32 c1 = 0;
    u32 position = 0;
};

SolidFit FitSolidColor(u32 color) {
    constexpr u32 shifts[3] = {0, 5, 11};  // of blue, green and red in RGB 565
    SolidFit fit;
    u32 positionSum = 0;
    u32 mixedCount = 0;
    for (u32 channel = 0; channel < 3; ++channel) {
        const SolidChannel values = FitSolidChannel(color >> (8 * channel) & 0xFF, channel == 1);
        fit.c0 |= values.first << shifts[channel];
        fit.c1 |= values.second << shifts[channel];
        positionSum += values.position;
        if (values.first != values.second)
            ++mixedCount;
    }
    // The channels share one position, so use their average.
    if (mixedCount > 0)
        fit.position = (positionSum + mixedCount / 2) / mixedCount;
    return fit;
}

// Changes one of two equal endpoints, because four colours need different ones. Sets the position to the endpoint that
// still has the colour.
void SeparateEndpoints(SolidFit& fit) {
    if (fit.c1 == 0xFFFF) {
        --fit.c0;
        fit.position = 12;
    } else {
        ++fit.c1;
        fit.position = 0;
    }
}

// Returns the index of the nearest of four colours. Those with the indices 0, 2, 3 and 1 are at 0, 4, 8 and 12
// twelfths.
u32 GetNearestIndex(u32 position) {
    if (position < 2)
        return 0;
    if (position < 6)
        return 2;
    return position < 10 ? 3 : 1;
}

// Sets the alpha of each texel to its largest colour channel.
void SetAlphaToIntensity(u32* texels) {
    for (u32 i = 0; i < 16; ++i) {
        const u32 intensity = std::max({texels[i] >> 16 & 0xFF, texels[i] >> 8 & 0xFF, texels[i] & 0xFF});
        texels[i] = (texels[i] & 0xFFFFFF) | intensity << 24;
    }
}

// Adapts the colours to the rounded alpha that the decoder will get. If the format stores premultiplied colours, they
// are multiplied by it. If the alpha is an intensity, they are divided by it, because the decoder multiplies them.
void AdaptColors(u32* texels, const u32* block, DxtLayout layout, DxtAlphaMode mode) {
    if (layout == DXT_LAYOUT_EXPLICIT)
        DxtUnpackAlpha4(texels, block);
    else if (layout == DXT_LAYOUT_INTERPOLATED)
        DxtUnpackAlpha8(texels, block);
    if (mode == DXT_ALPHA_PREMULTIPLIED)
        return Premultiply(texels);
    for (u32 i = 0; i < 16; ++i) {
        const u32 alpha = texels[i] >> 24;
        texels[i] = alpha ? DivideByAlpha(texels[i], alpha) : 0;
    }
}

}  // namespace

void DxtEncodeBlock(u32* block, u32& wordCount, u32* texels, DxtLayout layout, DxtAlphaMode mode) {
    if (mode == DXT_ALPHA_INTENSITY)
        SetAlphaToIntensity(texels);
    wordCount = 0;
    if (layout == DXT_LAYOUT_EXPLICIT) {
        DxtPackAlpha4(block, texels);
        wordCount = 2;
    } else if (layout == DXT_LAYOUT_INTERPOLATED) {
        DxtPackAlpha8(block, texels);
        wordCount = 2;
    }
    if (mode == DXT_ALPHA_ONLY)
        return;
    if (mode != DXT_ALPHA_STRAIGHT)
        AdaptColors(texels, block, layout, mode);
    DxtEncodeColor(block + wordCount, texels, layout == DXT_LAYOUT_COLOR ? 128 : 0);
    wordCount += 2;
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

    // Undo what the encoder has done to the colours.
    if (mode == DXT_ALPHA_PREMULTIPLIED) {
        for (u32 i = 0; i < 16; ++i) {
            const u32 alpha = texels[i] >> 24;
            if (alpha)
                texels[i] = DivideByAlpha(texels[i], alpha);
        }
    } else if (mode == DXT_ALPHA_INTENSITY) {
        Premultiply(texels);
        for (u32 i = 0; i < 16; ++i)
            texels[i] |= 0xFF000000;
    }
}

void DxtPackAlpha4(u32* block, const u32* texels) {
    block[0] = block[1] = 0;
    for (u32 i = 0; i < 16; ++i)
        block[i / 8] |= ImgAlphaToWeight(texels[i] >> 24) << (4 * (i % 8));
}

void DxtPackAlpha8(u32* block, const u32* texels) {
    // The limits of all values except 0 and 255.
    u32 innerMin = 255;
    u32 innerMax = 0;
    bool hasZero = false;
    bool hasFull = false;
    for (u32 i = 0; i < 16; ++i) {
        const u32 alpha = texels[i] >> 24;
        hasZero |= alpha == 0;
        hasFull |= alpha == 255;
        if (alpha != 0)
            innerMin = std::min(innerMin, alpha);
        if (alpha != 255)
            innerMax = std::max(innerMax, alpha);
    }
    const u32 min = hasZero ? 0 : innerMin;
    const u32 max = hasFull ? 255 : innerMax;

    // If there is at most one inner value, four steps are exact. Otherwise, choose the mode whose values are closer
    // together: six are (max - min) / 7 apart, and four are (innerMax - innerMin) / 5 apart.
    const bool hasSixSteps = innerMin < innerMax && 5 * (max - min) <= 7 * (innerMax - innerMin);
    const AlphaBlock packed = hasSixSteps ? PackSixSteps(texels, min, max) : PackFourSteps(texels, innerMin, innerMax);
    block[0] = packed.a0 | packed.a1 << 8 | static_cast<u32>(packed.codes) << 16;
    block[1] = static_cast<u32>(packed.codes >> 16);
}

void DxtUnpackAlpha4(u32* texels, const u32* block) {
    for (u32 i = 0; i < 16; ++i)
        texels[i] = (texels[i] & 0xFFFFFF) | ImgAlphaNibble[block[i / 8] >> (4 * (i % 8)) & 15];
}

void DxtUnpackAlpha8(u32* texels, const u32* block) {
    const u32 a0 = block[0] & 0xFF;
    const u32 a1 = block[0] >> 8 & 0xFF;
    // The alpha of each code. Codes 0 and 1 are the endpoints, and most others are steps between them.
    u32 alphas[8] = {a0 << 24, a1 << 24, 0, 0, 0, 0, 0, 255u << 24};
    if (a0 > a1) {
        for (u32 code = 2; code < 8; ++code)
            alphas[code] = ((8 - code) * a0 + (code - 1) * a1 + 3) / 7 << 24;
    } else {
        for (u32 code = 2; code < 6; ++code)
            alphas[code] = ((6 - code) * a0 + (code - 1) * a1 + 2) / 5 << 24;
    }
    u64 codes = (u64(block[1]) << 32 | block[0]) >> 16;
    for (u32 i = 0; i < 16; ++i, codes >>= 3)
        texels[i] = (texels[i] & 0xFFFFFF) | alphas[codes & 7];
}

void DxtEncodeSolidBlock(u32* block, u32 color, bool allowThreeColors) {
    SolidFit fit = FitSolidColor(color);
    // The third of three colours is halfway between the endpoints, at 6 twelfths. Positions above 6 don't occur,
    // because the first endpoint is the nearer one.
    const bool isExact = fit.c0 == fit.c1;
    const bool isHalfway = fit.position == 5 || fit.position == 6;
    u32 index;
    if (allowThreeColors && (isExact || isHalfway)) {
        if (fit.c0 > fit.c1)  // the larger endpoint must not come first
            std::swap(fit.c0, fit.c1);
        index = 2;
    } else {
        if (isExact)
            SeparateEndpoints(fit);
        if (fit.c0 < fit.c1) {  // the larger endpoint must come first
            std::swap(fit.c0, fit.c1);
            fit.position = 12 - fit.position;
        }
        index = GetNearestIndex(fit.position);
    }
    block[0] = fit.c0 | fit.c1 << 16;
    block[1] = index * 0x55555555;  // the same index for all texels
}

void DxtSolidAlphaBlock(u32* block, u32 alpha) {
    ASSERT(alpha < 256);
    block[0] = alpha | alpha << 8;
    block[1] = 0;
}
