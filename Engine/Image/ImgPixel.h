#pragma once
#include "Engine/Image/ImgAlpha.h"
#include "Engine/Image/ImgFmt.h"

#include <cstring>

// How each uncompressed format widens to ARGB 8888 and narrows from it.
//
// All channels of a pixel are worked on together in its 32 bits, which is exact, as no channel overflows into the next.
// The rules agree with the tables of ImgPrec.h and ImgAlpha.h.

#define IMG_INLINE [[gnu::always_inline]] static inline

struct ImgArgb8888 {
    using Word = u32;
    IMG_INLINE u32 Widen(u32 v) { return v; }
    IMG_INLINE u32 Narrow(u32 v) { return v; }
};

struct ImgXrgb8888 {
    using Word = u32;
    IMG_INLINE u32 Widen(u32 v) { return v | 0xFF000000; }
    IMG_INLINE u32 Narrow(u32 v) { return v; }
};

struct ImgArgb4444 {
    using Word = u16;
    IMG_INLINE u32 Widen(u32 v) {
        return ((v & 0xF000) << 12 | (v & 0x0F00) << 8 | (v & 0x00F0) << 4 | (v & 0x000F)) * 17;
    }
    IMG_INLINE u32 Narrow(u32 v) {
        v = (v - (v >> 4 & 0x0F0F0F0F) + 0x08080808) >> 4 & 0x0F0F0F0F;
        v |= v >> 4;
        return (v & 0xFF) | (v >> 8 & 0xFF00);
    }
};

struct ImgRgb555 {
    using Word = u16;
    IMG_INLINE u32 Widen(u32 v) { return Colors(v) | 0xFF000000; }
    IMG_INLINE u32 Narrow(u32 v) {
        v &= 0xFFFFFF;
        v = (v - (v >> 5 & 0x070707) + 0x040404) >> 3 & 0x1F1F1F;
        return (v >> 6 & 0x7C00) | (v >> 3 & 0x03E0) | (v & 0x001F);
    }
    IMG_INLINE u32 Colors(u32 v) {
        v = (v & 0x7C00) << 9 | (v & 0x03E0) << 6 | (v & 0x001F) << 3;
        return v | (v >> 5 & 0x070707);
    }
};

struct ImgArgb1555 {
    using Word = u16;
    IMG_INLINE u32 Widen(u32 v) { return ImgRgb555::Colors(v) | (v >> 15) * 0xFF000000; }
    IMG_INLINE u32 Narrow(u32 v) { return ImgRgb555::Narrow(v) | (v >> 16 & 0x8000); }
};

struct ImgRgb565 {
    using Word = u16;
    IMG_INLINE u32 Widen(u32 v) {
        v = (v & 0xF800) << 8 | (v & 0x07E0) << 5 | (v & 0x001F) << 3;
        return v | (v >> 5 & 0x070007) | (v >> 6 & 0x000300) | 0xFF000000;
    }
    IMG_INLINE u32 Narrow(u32 v) {
        u32 redBlue = v & 0x00FF00FF;
        u32 green = v & 0x0000FF00;
        redBlue = (redBlue - (redBlue >> 5 & 0x00070007) + 0x00040004) >> 3;
        green = (green - (green >> 6 & 0x0300) + 0x0200) >> 5;
        return (redBlue >> 5 & 0xF800) | (green & 0x07E0) | (redBlue & 0x001F);
    }
};

IMG_INLINE u32 ImgGrey(u32 v) {
    return ((v >> 16 & 0xFF) * 14443 + (v >> 8 & 0xFF) * 46649 + (v & 0xFF) * 4701) >> 16;
}

struct ImgAl88 {
    using Word = u16;
    IMG_INLINE u32 Widen(u32 v) { return (v & 0xFF) * 0x010101 | (v & 0xFF00) << 16; }
    IMG_INLINE u32 Narrow(u32 v) { return ImgGrey(v) | (v >> 16 & 0xFF00); }
};

struct ImgAl44 {
    using Word = u8;
    IMG_INLINE u32 Widen(u32 v) { return (v & 0x0F) * 0x111111 | (v >> 4) * 0x11000000; }
    IMG_INLINE u32 Narrow(u32 v) {
        v = ImgGrey(v) | (v >> 8 & 0xFF0000);
        v = (v - (v >> 4 & 0x0F000F) + 0x080008) >> 4 & 0x0F000F;
        return v >> 12 | (v & 0x0F);
    }
};

struct ImgL8 {
    using Word = u8;
    IMG_INLINE u32 Widen(u32 v) { return v * 0x010101 | 0xFF000000; }
    IMG_INLINE u32 Narrow(u32 v) { return ImgGrey(v); }
};

// The byte is luminance and alpha alike; writing keeps the luminance.
struct ImgAl8 {
    using Word = u8;
    IMG_INLINE u32 Widen(u32 v) { return v * 0x01010101; }
    IMG_INLINE u32 Narrow(u32 v) { return ImgGrey(v); }
};

struct ImgA8 {
    using Word = u8;
    IMG_INLINE u32 Widen(u32 v) { return v << 24 | 0xFFFFFF; }
    IMG_INLINE u32 Narrow(u32 v) { return v >> 24; }
};

// Two signed offsets, which colours show with 128 for none.
struct ImgVu88 {
    using Word = u16;
    IMG_INLINE u32 Widen(u32 v) {
        return ((v & 0x00FF) << 16 | (v & 0xFF00)) ^ 0xFF8080FF;
    }
    IMG_INLINE u32 Narrow(u32 v) { return ((v >> 16 & 0x00FF) | (v & 0xFF00)) ^ 0x8080; }
};

// Multiplies the lower 16 bits of both, and the upper ones; no product may need more.
IMG_INLINE u32 ImgMultiplyPairs(u32 a, u32 b) { return (a & 0xFFFF) * (b & 0xFFFF) | (a >> 16) * (b >> 16) << 16; }

// Composites a pixel over another by its own alpha; the larger alpha stays.
// Each channel is ImgAlphaWeight[w][source] + ImgAlphaWeight[15 - w][target]. As complementary weights add up
// to the value itself, that is one side plus the difference of two products with the smaller weight.
IMG_INLINE u32 ImgComposite(u32 source, u32 target) {
    const u32 sourceAlpha = source >> 24;
    const u32 targetAlpha = target >> 24;
    const u32 weight = ImgMultiplyPairs(sourceAlpha + 8, 241) >> 12;
    const u32 larger = weight > 7 ? source : target;
    const u32 other = weight > 7 ? target : source;
    const u32 smallWeight = weight > 7 ? 15 - weight : weight;
    // Two values at a time, each times weight / 15: (v * weight + 8) / 15, reckoned as 17 times that over 255.
    const u32 factor = (smallWeight | smallWeight << 4) | (smallWeight | smallWeight << 4) << 16;
    const auto weigh = [factor](u32 pair) __attribute__((always_inline)) {
        const u32 product = ImgMultiplyPairs(pair, factor) + 0x00880088;
        return (product + 0x00010001 + (product >> 8 & 0x00FF00FF)) >> 8 & 0x00FF00FF;
    };

    const u32 largerRedBlue = larger & 0x00FF00FF;
    const u32 redBlue = largerRedBlue + weigh(other & 0x00FF00FF) - weigh(largerRedBlue);
    const u32 greens = weigh((other & 0xFF00) << 8 | (larger >> 8 & 0xFF));
    const u32 green = (larger >> 8 & 0xFF) + (greens >> 16) - (greens & 0xFFFF);
    const u32 alpha = sourceAlpha > targetAlpha ? sourceAlpha : targetAlpha;
    return alpha << 24 | redBlue | green << 8;
}
