#pragma once
#include "Engine/Image/ImgAlpha.h"
#include "Engine/Image/ImgFmt.h"

#include <cstring>

// Defines how each uncompressed format is widened to ARGB 8888 and narrowed from it.
//
// Each rule is written once, for a single pixel (T = u32) and for many pixels at a time (T = ImgVector). All channels
// of a pixel are processed together in its 32 bits. That is exact, because no channel overflows into the next. The
// results are the same as those of the tables in ImgPrec.h and ImgAlpha.h.

// This warning is about passing vectors by value. Here, that only happens between inlined functions.
#pragma GCC diagnostic ignored "-Wpsabi"
template <typename Element, u32 N> struct ImgVectorOf {
    typedef Element Type __attribute__((vector_size(N * sizeof(Element))));
};
template <typename Element, u32 N> using ImgVector = typename ImgVectorOf<Element, N>::Type;

#define IMG_INLINE [[gnu::always_inline]] static inline

struct ImgArgb8888 {
    using Packed = u32;
    template <typename T> IMG_INLINE T Widen(T v) { return v; }
    template <typename T> IMG_INLINE T Narrow(T v) { return v; }
};

struct ImgXrgb8888 {
    using Packed = u32;
    template <typename T> IMG_INLINE T Widen(T v) { return v | 0xFF000000; }
    template <typename T> IMG_INLINE T Narrow(T v) { return v; }
};

struct ImgArgb4444 {
    using Packed = u16;
    template <typename T> IMG_INLINE T Widen(T v) {
        return ((v & 0xF000) << 12 | (v & 0x0F00) << 8 | (v & 0x00F0) << 4 | (v & 0x000F)) * 17;
    }
    template <typename T> IMG_INLINE T Narrow(T v) {
        v = (v - (v >> 4 & 0x0F0F0F0F) + 0x08080808) >> 4 & 0x0F0F0F0F;
        v |= v >> 4;
        return (v & 0xFF) | (v >> 8 & 0xFF00);
    }
};

struct ImgRgb555 {
    using Packed = u16;
    template <typename T> IMG_INLINE T Widen(T v) { return Colors(v) | 0xFF000000; }
    template <typename T> IMG_INLINE T Narrow(T v) {
        v &= 0xFFFFFF;
        v = (v - (v >> 5 & 0x070707) + 0x040404) >> 3 & 0x1F1F1F;
        return (v >> 6 & 0x7C00) | (v >> 3 & 0x03E0) | (v & 0x001F);
    }
    template <typename T> IMG_INLINE T Colors(T v) {
        v = (v & 0x7C00) << 9 | (v & 0x03E0) << 6 | (v & 0x001F) << 3;
        return v | (v >> 5 & 0x070707);
    }
};

struct ImgArgb1555 {
    using Packed = u16;
    template <typename T> IMG_INLINE T Widen(T v) { return ImgRgb555::Colors(v) | (v >> 15) * 0xFF000000; }
    template <typename T> IMG_INLINE T Narrow(T v) { return ImgRgb555::Narrow(v) | (v >> 16 & 0x8000); }
};

struct ImgRgb565 {
    using Packed = u16;
    template <typename T> IMG_INLINE T Widen(T v) {
        v = (v & 0xF800) << 8 | (v & 0x07E0) << 5 | (v & 0x001F) << 3;
        return v | (v >> 5 & 0x070007) | (v >> 6 & 0x000300) | 0xFF000000;
    }
    template <typename T> IMG_INLINE T Narrow(T v) {
        T redBlue = v & 0x00FF00FF;
        T green = v & 0x0000FF00;
        redBlue = (redBlue - (redBlue >> 5 & 0x00070007) + 0x00040004) >> 3;
        green = (green - (green >> 6 & 0x0300) + 0x0200) >> 5;
        return (redBlue >> 5 & 0xF800) | (green & 0x07E0) | (redBlue & 0x001F);
    }
};

template <typename T> IMG_INLINE T ImgGrey(T v) {
    return ((v >> 16 & 0xFF) * 14443 + (v >> 8 & 0xFF) * 46649 + (v & 0xFF) * 4701) >> 16;
}

struct ImgAl88 {
    using Packed = u16;
    template <typename T> IMG_INLINE T Widen(T v) { return (v & 0xFF) * 0x010101 | (v & 0xFF00) << 16; }
    template <typename T> IMG_INLINE T Narrow(T v) { return ImgGrey(v) | (v >> 16 & 0xFF00); }
};

struct ImgAl44 {
    using Packed = u8;
    template <typename T> IMG_INLINE T Widen(T v) { return (v & 0x0F) * 0x111111 | (v >> 4) * 0x11000000; }
    template <typename T> IMG_INLINE T Narrow(T v) {
        v = ImgGrey(v) | (v >> 8 & 0xFF0000);
        v = (v - (v >> 4 & 0x0F000F) + 0x080008) >> 4 & 0x0F000F;
        return v >> 12 | (v & 0x0F);
    }
};

struct ImgL8 {
    using Packed = u8;
    template <typename T> IMG_INLINE T Widen(T v) { return v * 0x010101 | 0xFF000000; }
    template <typename T> IMG_INLINE T Narrow(T v) { return ImgGrey(v); }
};

// The byte is both luminance and alpha. Narrowing keeps the luminance.
struct ImgAl8 {
    using Packed = u8;
    template <typename T> IMG_INLINE T Widen(T v) { return v * 0x01010101; }
    template <typename T> IMG_INLINE T Narrow(T v) { return ImgGrey(v); }
};

struct ImgA8 {
    using Packed = u8;
    template <typename T> IMG_INLINE T Widen(T v) { return v << 24 | 0xFFFFFF; }
    template <typename T> IMG_INLINE T Narrow(T v) { return v >> 24; }
};

// Two signed offsets. In ARGB 8888, the value 128 means no offset.
struct ImgVu88 {
    using Packed = u16;
    template <typename T> IMG_INLINE T Widen(T v) {
        return ((v & 0x00FF) << 16 | (v & 0xFF00)) ^ 0xFF8080FF;
    }
    template <typename T> IMG_INLINE T Narrow(T v) { return ((v >> 16 & 0x00FF) | (v & 0xFF00)) ^ 0x8080; }
};

// Multiplies the lower 16 bits of both values, and separately the upper 16 bits. Each product must fit into 16 bits.
// Processors have an instruction that does this for vectors.
IMG_INLINE u32 ImgMultiplyPairs(u32 a, u32 b) { return (a & 0xFFFF) * (b & 0xFFFF) | (a >> 16) * (b >> 16) << 16; }
template <typename T> IMG_INLINE T ImgMultiplyPairs(T a, T b) {
    using Pairs = ImgVector<u16, sizeof(T) / 2>;
    return (T)((Pairs)a * (Pairs)b);
}

// Divides the lower and the upper 16 bits by 255, rounded down. For one value v, this is (v + 1 + v / 256) / 256.
template <typename T> IMG_INLINE T ImgDividePairsBy255(T pairs) {
    return (pairs + 0x00010001 + (pairs >> 8 & 0x00FF00FF)) >> 8 & 0x00FF00FF;
}

// Multiplies the lower and the upper 16 bits by weight / 15, rounded to the nearest number: (v * weight + 8) / 15,
// which is calculated as 17 * (v * weight + 8) / 255. `factor` has 17 * weight in both halves.
template <typename T> IMG_INLINE T ImgApplyWeightToPairs(T pairs, T factor) {
    constexpr u32 rounding = 0x00880088;  // 17 * 8 in both halves
    return ImgDividePairsBy255(ImgMultiplyPairs(pairs, factor) + rounding);
}

// Like ImgAlphaToWeight, but without a division, which vectors don't have: 241 / 4096 is almost exactly 1 / 17.
template <typename T> IMG_INLINE T ImgAlphaToWeightFast(T alpha) {
    return ImgMultiplyPairs(alpha + 8, T{} + 241) >> 12;
}

// Returns the factor for ImgApplyWeightToPairs: 17 * weight in both halves.
template <typename T> IMG_INLINE T ImgWeightToFactor(T weight) {
    const T weightTimes17 = weight | weight << 4;
    return weightTimes17 | weightTimes17 << 16;
}

// Composites `source` over `target` using the source's alpha. The result keeps the larger alpha of the two.
//
// Each colour channel is source * w / 15 + target * (15 - w) / 15, where w is the weight of the source. This is the
// same as heavier + lighter * s / 15 - heavier * s / 15, which needs only one weight: s is the smaller of the two
// weights, and `lighter` is the pixel that has it. ImgApplyWeightToPairs calculates two of these products at a time.
template <typename T> IMG_INLINE T ImgComposite(T source, T target) {
    const T sourceAlpha = source >> 24;
    const T targetAlpha = target >> 24;
    const T weight = ImgAlphaToWeightFast(sourceAlpha);
    const T heavier = weight > 7 ? source : target;
    const T lighter = weight > 7 ? target : source;
    const T smallerWeight = weight > 7 ? 15 - weight : weight;
    const T factor = ImgWeightToFactor(smallerWeight);

    const T heavierRedBlue = heavier & 0x00FF00FF;
    const T lighterRedBlue = lighter & 0x00FF00FF;
    const T redBlue =
        heavierRedBlue + ImgApplyWeightToPairs(lighterRedBlue, factor) - ImgApplyWeightToPairs(heavierRedBlue, factor);

    // Green has no second channel to pair it with, so the pair has the green of both pixels.
    const T heavierGreen = heavier >> 8 & 0xFF;       // in the lower half
    const T lighterGreen = (lighter & 0xFF00) << 8;   // in the upper half
    const T products = ImgApplyWeightToPairs(lighterGreen | heavierGreen, factor);
    const T green = heavierGreen + (products >> 16) - (products & 0xFFFF);

    const T alpha = sourceAlpha > targetAlpha ? sourceAlpha : targetAlpha;
    return alpha << 24 | redBlue | green << 8;
}
