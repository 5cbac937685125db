#include "Host/Direct3D/Blocks.h"

#include <algorithm>
#include <cstring>

namespace {

struct Color { u32 red, green, blue; };

// Expands a colour with 5, 6 and 5 bits to 8 bits for each channel.
Color ExpandColor(u16 packed) {
    const u32 red = packed >> 11, green = packed >> 5 & 63, blue = packed & 31;
    return {red << 3 | red >> 2, green << 2 | green >> 4, blue << 3 | blue >> 2};
}

// Packs an opaque colour as A8R8G8B8.
u32 Pack(const Color& color) {
    constexpr u32 opaque = 0xFF000000;
    return opaque | color.red << 16 | color.green << 8 | color.blue;
}

// Returns a weighted average of two colours. Of `partCount` parts, `partsOfA` come from `a` and the others from `b`.
Color Mix(const Color& a, const Color& b, u32 partsOfA, u32 partCount) {
    auto mix = [&](u32 x, u32 y) { return (x * partsOfA + y * (partCount - partsOfA)) / partCount; };
    return {mix(a.red, b.red), mix(a.green, b.green), mix(a.blue, b.blue)};
}

// Reads the colours of a block's 16 texels. Each texel selects one of four colours: the two that are stored, and two
// mixtures of them. In DXT1, if the first stored colour isn't greater than the second, there is only one mixture, and
// the fourth colour is transparent black.
void ReadColors(const u8* block, bool canBeTransparent, u32 (&texels)[16]) {
    u16 storedColors[2];
    u32 bits;
    std::memcpy(storedColors, block, sizeof storedColors);
    std::memcpy(&bits, block + 4, sizeof bits);
    const Color a = ExpandColor(storedColors[0]), b = ExpandColor(storedColors[1]);
    u32 colors[4] = {Pack(a), Pack(b), Pack(Mix(a, b, 2, 3)), Pack(Mix(a, b, 1, 3))};
    const bool isTransparent = canBeTransparent && storedColors[0] <= storedColors[1];
    if (isTransparent) {
        colors[2] = Pack(Mix(a, b, 1, 2));
        colors[3] = 0;
    }
    for (u32 i = 0; i < 16; ++i, bits >>= 2)
        texels[i] = colors[bits & 3];
}

// DXT2 and DXT3 have four bits of alpha for each texel.
void ReadDirectAlpha(const u8* block, u32 (&texels)[16]) {
    u64 bits;
    std::memcpy(&bits, block, sizeof bits);
    for (u32 i = 0; i < 16; ++i, bits >>= 4)
        texels[i] = (texels[i] & 0xFFFFFF) | u32(bits & 15) * 17 << 24;
}

// DXT4 and DXT5 have two alpha values, then three bits for each texel, which select one of the two or one of six values
// between them. If the first value isn't greater than the second, there are only four values between them, and also 0
// and 255.
void ReadInterpolatedAlpha(const u8* block, u32 (&texels)[16]) {
    u64 bits;
    std::memcpy(&bits, block, sizeof bits);
    const u32 a = block[0], b = block[1];
    const u32 stepCount = a > b ? 7 : 5;               // from a to b
    // With 5 steps, the last two values stay 0 and 255. With 7, the loop replaces them.
    u32 alphas[8] = {a, b, 0, 0, 0, 0, 0, 255};
    for (u32 i = 1; i < stepCount; ++i)
        alphas[i + 1] = (a * (stepCount - i) + b * i) / stepCount;
    bits >>= 16;                                       // skip a and b
    for (u32 i = 0; i < 16; ++i, bits >>= 3)
        texels[i] = (texels[i] & 0xFFFFFF) | alphas[bits & 7] << 24;
}

} // namespace

void BlocksDecompress(D3DFORMAT format, const u8* blocks, u32 pitch, u32 width, u32 height, u32* result) {
    const bool hasAlpha = format != D3DFMT_DXT1, hasDirectAlpha = format == D3DFMT_DXT2 || format == D3DFMT_DXT3;
    const u32 alphaSize = hasAlpha ? 8 : 0, colorSize = 8;           // a block begins with its alpha values
    for (u32 top = 0; top < height; top += 4, blocks += pitch) {
        const u8* block = blocks;
        for (u32 left = 0; left < width; left += 4, block += alphaSize + colorSize) {
            u32 texels[16];
            ReadColors(block + alphaSize, !hasAlpha, texels);
            if (hasDirectAlpha)
                ReadDirectAlpha(block, texels);
            else if (hasAlpha)
                ReadInterpolatedAlpha(block, texels);
            const u32 columns = std::min(width - left, 4u), rows = std::min(height - top, 4u);
            for (u32 row = 0; row < rows; ++row)
                std::memcpy(result + size_t(top + row) * width + left, texels + row * 4, columns * sizeof(u32));
        }
    }
}
