/*
 * Decodes and encodes single pixels in a simple way, as a reference for the engine's fast
 * converters. Colours pass through RefColor with 8 bits per channel. Get reads plain, palette and
 * block formats, while Set writes only plain ones, so tests let the engine produce the others and
 * check them with Get. From the engine it takes only sizes and format properties. RefTestImage and
 * RefPalette supply fixed input.
 */
#include "Tests/Engine/Image/ImgReference.h"

#include "Engine/Image/ImgCalc.h"

#include <algorithm>
#include <cstring>

namespace {

// Repeats the upper bits below the value, so that the full range is reached: 31 of 5 bits becomes
// 248 + 7 = 255. A channel with no bits reads as 255, which makes formats without alpha opaque.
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

// Reduces an 8-bit value to fewer bits. Returns the value that is nearest to it when widened to 8 bits again. If two
// are almost equally near, returns the larger one.
int Narrow(int value, int bits) {
    switch (bits) {
    case 0: return 0;
    // Handled apart because the formula below would already turn 127 into 1.
    case 1: return value >= 128;
    // The formula would shift by a negative count here.
    case 8: return value;
    default: break;
    }
    // Subtracting value >> bits makes up for widened steps being larger than a power of two. With
    // 4 bits, 255 gives (255 - 15 + 8) >> 4 = 15. Without the subtraction it would be 16, which
    // doesn't fit.
    return (value - (value >> bits) + (1 << (7 - bits))) >> (8 - bits);
}

// The weights add up to 65793, slightly more than the divisor, but the division cuts off the
// excess: grey 255 gives 255.
int Luminance(const RefColor& color) {
    return (14443 * color.red + 46649 * color.green + 4701 * color.blue) / 65536;
}

// The number of bits of each channel, from the lowest bit up.
struct ChannelBits {
    int blue, green, red, alpha;

    // Each channel starts where the ones below it end. For IMG_RGB_565, green starts at bit 5 and
    // red at bit 11.
    int GreenShift() const { return blue; }
    int RedShift() const { return blue + green; }
    int AlphaShift() const { return blue + green + red; }
};

ChannelBits GetChannelBits(ImgFormat format) {
    switch (format) {
    case IMG_ARGB_4444: return {4, 4, 4, 4};
    case IMG_ARGB_1555: return {5, 5, 5, 1};
    case IMG_RGB_565: return {5, 6, 5, 0};
    case IMG_RGB_555: return {5, 5, 5, 0};
    case IMG_ARGB_8888: return {8, 8, 8, 8};
    default: return {8, 8, 8, 0};
    }
}

// Collects the bits one at a time, lowest first, so a value may cross a byte border: the 3-bit
// code at bit 6 takes two bits from byte 0 and one from byte 1. A count of 0 touches no data.
int ReadBits(const u8* data, int firstBit, int bitCount) {
    int value = 0;
    for (int i = 0; i < bitCount; ++i)
        value |= (data[(firstBit + i) / 8] >> (firstBit + i) % 8 & 1) << i;
    return value;
}

// A colour block holds two 5-6-5 endpoints, low byte first, and then 2 bits for each of the 16
// texels.
RefColor GetBlockColor(const u8* block, int texel, bool isDxt1) {
    const int endpoints[2] = {block[0] | block[1] << 8, block[2] | block[3] << 8};
    const int index = ReadBits(block + 4, 2 * texel, 2);
    const auto getChannel = [&](int shift, int bits) {
        const int first = Widen(endpoints[0] >> shift & ((1 << bits) - 1), bits);
        const int second = Widen(endpoints[1] >> shift & ((1 << bits) - 1), bits);
        if (index < 2)
            return index ? second : first;
        // The order of the endpoints selects the mode. If the first is larger, indices 2 and 3 are
        // thirds of the way: between 255 and 0 they give 170 and 85.
        if (endpoints[0] > endpoints[1])
            return index == 2 ? (2 * first + second + 1) / 3 : (first + 2 * second + 1) / 3;
        return (first + second + 1) / 2;
    };
    // Equal endpoints also select the mode with transparency. In the other formats index 3 then
    // stays opaque, as alpha has its own block.
    const bool isTransparent = isDxt1 && endpoints[0] <= endpoints[1] && index == 3;
    return {getChannel(11, 5), getChannel(5, 6), getChannel(0, 5), isTransparent ? 0 : 255};
}

int GetBlockAlpha(const u8* block, int texel) {
    const int a0 = block[0];
    const int a1 = block[1];
    const int code = ReadBits(block + 2, 3 * texel, 3);
    if (code < 2)
        return code ? a1 : a0;
    // If a0 is larger, codes 2 to 7 are six steps between the two. Otherwise there are only four
    // steps, and codes 6 and 7 mean 0 and 255. With 255 and 0, code 2 is (6 * 255 + 3) / 7 = 219.
    if (a0 > a1)
        return ((8 - code) * a0 + (code - 1) * a1 + 3) / 7;
    if (code >= 6)
        return code == 6 ? 0 : 255;
    return ((6 - code) * a0 + (code - 1) * a1 + 2) / 5;
}

// The denominator must not be 0. Red 100 with 255 / 128 becomes 199.
RefColor ScaleColor(RefColor color, int numerator, int denominator) {
    for (int* channel : {&color.red, &color.green, &color.blue})
        *channel = std::min(255, (*channel * numerator + denominator / 2) / denominator);
    return color;
}

RefColor GetBlockTexel(ImgFormat format, const u8* block, int texel) {
    if (format == IMG_DXT1)
        return GetBlockColor(block, texel, true);
    if (format == IMG_DXTA)
        return {255, 255, 255, GetBlockAlpha(block, texel)};
    // These blocks have 16 bytes: 8 for alpha, then 8 for colour.
    RefColor color = GetBlockColor(block + 8, texel, false);
    const bool hasExplicitAlpha = format == IMG_DXT2 || format == IMG_DXT3;
    color.alpha = hasExplicitAlpha ? 17 * ReadBits(block, 4 * texel, 4) : GetBlockAlpha(block, texel);
    // These two formats store colours that are already multiplied by alpha, so this divides it out
    // again. Alpha 0 is excluded, as it would divide by zero.
    if ((format == IMG_DXT2 || format == IMG_DXT4) && color.alpha > 0)
        return ScaleColor(color, 255, color.alpha);
    if (format == IMG_DXTL) {
        // Adding 128 rounds to the nearest value.
        const int intensity = color.alpha;
        return {(color.red * intensity + 128) / 255, (color.green * intensity + 128) / 255,
                (color.blue * intensity + 128) / 255};
    }
    // The alpha part carries red, and the result is opaque.
    if (format == IMG_DXTN)
        return {color.alpha, color.green, color.blue};
    return color;
}

}  // namespace

// Keeps only the pointer to the palette, which must outlive the image.
RefImage::RefImage(ImgFormat format, const ImgSize& size, const u32* palette)
    : format(format), size(size), bytes(ImgCalcLevelBytes(format, size, 0)), palette(palette) {}

RefColor RefImage::Get(u32 x, u32 y) const {
    const u32 bits = ImgFmtGetBitsPerPixel(format);
    if (ImgFmtGetFlags(format) & IMG_FMT_BLOCK) {
        // Rounds the width up to whole blocks. In an image 24 wide, pixel (5, 9) is in block 2 * 6
        // + 1 = 13. A block of 16 texels takes bits * 2 bytes.
        const size_t block = y / 4 * ((size.width + 3) / 4) + x / 4;
        return GetBlockTexel(format, &bytes[block * bits * 2], int(y % 4 * 4 + x % 4));
    }
    // Rows follow each other without padding.
    const u8* pixel = &bytes[(size_t(y) * size.width + x) * bits / 8];
    switch (format) {
    case IMG_R_32F: {
        f32 value;
        std::memcpy(&value, pixel, 4);
        const int grey = int(value * 255);
        return {grey, grey, grey};
    }
    case IMG_AL_88: return {pixel[0], pixel[0], pixel[0], pixel[1]};
    case IMG_AL_44: return {(pixel[0] & 15) * 17, (pixel[0] & 15) * 17, (pixel[0] & 15) * 17, (pixel[0] >> 4) * 17};
    case IMG_AL_8: return {pixel[0], pixel[0], pixel[0], pixel[0]};
    case IMG_L_8: return {pixel[0], pixel[0], pixel[0]};
    case IMG_A_8: return {255, 255, 255, pixel[0]};
    case IMG_P_8: {
        const u32 entry = palette[pixel[0]];
        return {int(entry >> 16 & 255), int(entry >> 8 & 255), int(entry & 255), int(entry >> 24)};
    }
    // Two signed bytes, moved up by 128 so that 0 becomes 128; Set moves them back.
    case IMG_VU_88: return {s8(pixel[0]) + 128, s8(pixel[1]) + 128, 255};
    default: break;
    }
    const ChannelBits channelBits = GetChannelBits(format);
    const auto getChannel = [&](int firstBit, int bitCount) {
        return Widen(ReadBits(pixel, firstBit, bitCount), bitCount);
    };
    return {getChannel(channelBits.RedShift(), channelBits.red),
            getChannel(channelBits.GreenShift(), channelBits.green), getChannel(0, channelBits.blue),
            getChannel(channelBits.AlphaShift(), channelBits.alpha)};
}

void RefImage::Set(u32 x, u32 y, const RefColor& color) {
    const u32 bits = ImgFmtGetBitsPerPixel(format);
    u8* pixel = &bytes[(size_t(y) * size.width + x) * bits / 8];
    switch (format) {
    case IMG_R_32F: {
        const f32 value = f32(Luminance(color)) / 255;
        std::memcpy(pixel, &value, 4);
        return;
    }
    case IMG_AL_88: pixel[0] = u8(Luminance(color)), pixel[1] = u8(color.alpha); return;
    case IMG_AL_44: pixel[0] = u8(Narrow(Luminance(color), 4) | Narrow(color.alpha, 4) << 4); return;
    case IMG_AL_8:
    case IMG_L_8: pixel[0] = u8(Luminance(color)); return;
    case IMG_A_8: pixel[0] = u8(color.alpha); return;
    case IMG_VU_88: pixel[0] = u8(color.red - 128), pixel[1] = u8(color.green - 128); return;
    default: break;
    }
    const ChannelBits channelBits = GetChannelBits(format);
    u32 value = u32(Narrow(color.blue, channelBits.blue));
    value |= u32(Narrow(color.green, channelBits.green)) << channelBits.GreenShift();
    value |= u32(Narrow(color.red, channelBits.red)) << channelBits.RedShift();
    if (channelBits.alpha)
        value |= u32(Narrow(color.alpha, channelBits.alpha)) << channelBits.AlphaShift();
    // Copies only the low bytes, so a 3-byte pixel doesn't overwrite its neighbour. This relies on
    // little-endian order.
    std::memcpy(pixel, &value, bits / 8);
    if (format == IMG_XRGB_8888)
        pixel[3] = u8(color.alpha);  // not visible, but conversions copy it
}

// Mixes gradients, a hard edge and changing alpha, so that shifted, mirrored or swapped pixels
// show up.
RefImage RefTestImage(const ImgSize& size) {
    RefImage image(IMG_ARGB_8888, size);
    for (u32 y = 0; y < size.height; ++y) {
        for (u32 x = 0; x < size.width; ++x) {
            // The last column reaches 255. The maximum avoids a division by zero if there is only
            // one column.
            const int across = int(x * 255 / std::max(1u, size.width - 1));
            const int down = int(y * 255 / std::max(1u, size.height - 1));
            RefColor color = {across, down, 255 - across};
            if (x * 2 >= size.width)
                color = {down / 2 + 100, 60, across / 4};  // a hard edge in the middle
            // Groups of four columns, as wide as a block, alternate between opaque and an alpha
            // that rises from 0 in the top row to 255 in the bottom row.
            color.alpha = x % 8 < 4 ? 255 : down;
            image.Set(x, y, color);
        }
    }
    return image;
}

// The first 216 entries are a 6 x 6 x 6 colour cube with steps of 51, so entry 36 has red 51. Then
// follow 39 greys up to 38 * 6 = 228. Entry 255 stays 0, which is transparent. The array is
// static, so pointers to it remain valid.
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
