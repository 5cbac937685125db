#include "Tests/Engine/Image/ImgReference.h"

#include "Engine/Image/ImgCalc.h"

#include <algorithm>
#include <cstring>

namespace {

int Widen(int value, int bits) {
    switch (bits) {
    case 0: return 255;
    case 1: return value * 255;
    case 4: return value << 4 | value;
    case 5: return value << 3 | value >> 2;
    case 6: return value << 2 | value >> 4;
    default: return value;
    }
}

// The code whose widened value lies nearest. Where two are equally near, the middle of the range rounds
// towards its own end.
int Narrow(int value, int bits) {
    switch (bits) {
    case 0: return 0;
    case 1: return value >= 128;
    case 8: return value;
    default: break;
    }
    return (value - (value >> bits) + (1 << (7 - bits))) >> (8 - bits);
}

int Luminance(const RefColor& c) {
    return (14443 * c.red + 46649 * c.green + 4701 * c.blue) / 65536;
}

struct Bits {
    int blue, green, red, alpha;
};

Bits BitsOf(ImgFormat format) {
    switch (format) {
    case IMG_ARGB_4444: return {4, 4, 4, 4};
    case IMG_ARGB_1555: return {5, 5, 5, 1};
    case IMG_RGB_565: return {5, 6, 5, 0};
    case IMG_RGB_555: return {5, 5, 5, 0};
    case IMG_ARGB_8888: return {8, 8, 8, 8};
    default: return {8, 8, 8, 0};
    }
}

int Field(const u8* bits, int first, int width) {
    int value = 0;
    for (int i = 0; i < width; ++i)
        value |= (bits[(first + i) / 8] >> (first + i) % 8 & 1) << i;
    return value;
}

RefColor BlockColor(const u8* block, int texel, bool isDxt1) {
    const int c[2] = {block[0] | block[1] << 8, block[2] | block[3] << 8};
    const int index = Field(block + 4, 2 * texel, 2);
    const auto channel = [&](int shift, int bits) {
        const int a = Widen(c[0] >> shift & ((1 << bits) - 1), bits);
        const int b = Widen(c[1] >> shift & ((1 << bits) - 1), bits);
        if (index < 2)
            return index ? b : a;
        if (c[0] > c[1])
            return index == 2 ? (2 * a + b + 1) / 3 : (a + 2 * b + 1) / 3;
        return (a + b + 1) / 2;
    };
    const bool isHole = isDxt1 && c[0] <= c[1] && index == 3;
    return {channel(11, 5), channel(5, 6), channel(0, 5), isHole ? 0 : 255};
}

int BlockAlpha(const u8* block, int texel) {
    const int a = block[0];
    const int b = block[1];
    const int code = Field(block + 2, 3 * texel, 3);
    if (code < 2)
        return code ? b : a;
    if (a > b)
        return ((8 - code) * a + (code - 1) * b + 3) / 7;
    return code == 6 ? 0 : code == 7 ? 255 : ((6 - code) * a + (code - 1) * b + 2) / 5;
}

RefColor Scale(RefColor c, int numerator, int denominator) {
    for (int* channel : {&c.red, &c.green, &c.blue})
        *channel = std::min(255, (*channel * numerator + denominator / 2) / denominator);
    return c;
}

RefColor BlockTexel(ImgFormat format, const u8* block, int texel) {
    if (format == IMG_DXT1)
        return BlockColor(block, texel, true);
    if (format == IMG_DXTA)
        return {255, 255, 255, BlockAlpha(block, texel)};
    RefColor c = BlockColor(block + 8, texel, false);
    c.alpha = format == IMG_DXT2 || format == IMG_DXT3 ? 17 * Field(block, 4 * texel, 4) : BlockAlpha(block, texel);
    if ((format == IMG_DXT2 || format == IMG_DXT4) && c.alpha > 0)
        return Scale(c, 255, c.alpha);
    if (format == IMG_DXTL) {
        // Rounded to nearest, which 128 does for all products.
        const int intensity = c.alpha;
        return {(c.red * intensity + 128) / 255, (c.green * intensity + 128) / 255, (c.blue * intensity + 128) / 255};
    }
    if (format == IMG_DXTN)
        return {c.alpha, c.green, c.blue};
    return c;
}

}  // namespace

RefImage::RefImage(ImgFormat format, const ImgSize& size, const u32* palette)
    : format(format), size(size), bytes(ImgCalcLevelBytes(format, size, 0)), palette(palette) {}

RefColor RefImage::Get(u32 x, u32 y) const {
    const u32 bits = ImgFmtGetBitsPerPixel(format);
    if (ImgFmtGetFlags(format) & IMG_FMT_BLOCK) {
        const size_t block = y / 4 * ((size.width + 3) / 4) + x / 4;
        return BlockTexel(format, &bytes[block * bits * 2], int(y % 4 * 4 + x % 4));
    }
    const u8* p = &bytes[(size_t(y) * size.width + x) * bits / 8];
    switch (format) {
    case IMG_R_32F: {
        f32 value;
        std::memcpy(&value, p, 4);
        const int grey = int(value * 255);
        return {grey, grey, grey};
    }
    case IMG_AL_88: return {p[0], p[0], p[0], p[1]};
    case IMG_AL_44: return {(p[0] & 15) * 17, (p[0] & 15) * 17, (p[0] & 15) * 17, (p[0] >> 4) * 17};
    case IMG_AL_8: return {p[0], p[0], p[0], p[0]};
    case IMG_L_8: return {p[0], p[0], p[0]};
    case IMG_A_8: return {255, 255, 255, p[0]};
    case IMG_P_8: {
        const u32 c = palette[p[0]];
        return {int(c >> 16 & 255), int(c >> 8 & 255), int(c & 255), int(c >> 24)};
    }
    case IMG_VU_88: return {s8(p[0]) + 128, s8(p[1]) + 128, 255};
    default: break;
    }
    const Bits b = BitsOf(format);
    const auto channel = [&](int first, int width) { return Widen(Field(p, first, width), width); };
    return {channel(b.blue + b.green, b.red), channel(b.blue, b.green), channel(0, b.blue),
            channel(b.blue + b.green + b.red, b.alpha)};
}

void RefImage::Set(u32 x, u32 y, const RefColor& c) {
    const u32 bits = ImgFmtGetBitsPerPixel(format);
    u8* p = &bytes[(size_t(y) * size.width + x) * bits / 8];
    switch (format) {
    case IMG_R_32F: {
        const f32 value = f32(Luminance(c)) / 255;
        std::memcpy(p, &value, 4);
        return;
    }
    case IMG_AL_88: p[0] = u8(Luminance(c)), p[1] = u8(c.alpha); return;
    case IMG_AL_44: p[0] = u8(Narrow(Luminance(c), 4) | Narrow(c.alpha, 4) << 4); return;
    case IMG_AL_8:
    case IMG_L_8: p[0] = u8(Luminance(c)); return;
    case IMG_A_8: p[0] = u8(c.alpha); return;
    case IMG_VU_88: p[0] = u8(c.red - 128), p[1] = u8(c.green - 128); return;
    default: break;
    }
    const Bits b = BitsOf(format);
    const u32 value = u32(Narrow(c.blue, b.blue)) | u32(Narrow(c.green, b.green)) << b.blue |
                      u32(Narrow(c.red, b.red)) << (b.blue + b.green) |
                      (b.alpha ? u32(Narrow(c.alpha, b.alpha)) << (b.blue + b.green + b.red) : 0);
    std::memcpy(p, &value, bits / 8);
    if (format == IMG_XRGB_8888)
        p[3] = u8(c.alpha);  // nobody reads it, but conversions hand it on
}

RefImage RefPicture(const ImgSize& size) {
    RefImage image(IMG_ARGB_8888, size);
    for (u32 y = 0; y < size.height; ++y) {
        for (u32 x = 0; x < size.width; ++x) {
            const int across = int(x * 255 / std::max(1u, size.width - 1));
            const int down = int(y * 255 / std::max(1u, size.height - 1));
            RefColor c = {across, down, 255 - across};
            if (x * 2 >= size.width)
                c = {down / 2 + 100, 60, across / 4};  // a hard edge in the middle
            c.alpha = x % 8 < 4 ? 255 : down;
            image.Set(x, y, c);
        }
    }
    return image;
}

const std::array<u32, 256>& RefPalette() {
    static const std::array<u32, 256> palette = [] {
        std::array<u32, 256> colors{};
        for (u32 i = 0; i < 216; ++i)
            colors[i] = 0xFF000000 | i / 36 * 51 << 16 | i / 6 % 6 * 51 << 8 | i % 6 * 51;
        for (u32 i = 216; i < 255; ++i)
            colors[i] = 0xFF000000 | (i - 216) * 0x060606;
        return colors;
    }();
    return palette;
}
