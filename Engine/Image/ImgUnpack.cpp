#include "Engine/Image/ImgUnpack.h"

#include "Engine/Image/ImgDxt.h"

#include <algorithm>

namespace {

// Stretches the upper or the lower half of the alpha values to the full range (ImgUnpack.h).
u32 StretchAlpha(u32 pixel, ImgUnpackMode mode) {
    const u32 alpha = pixel >> 24;
    u32 stretched;
    if (mode == IMG_UNPACK_LOW)
        stretched = alpha < 128 ? 2 * alpha : 255;
    else
        stretched = alpha < 128 ? 0 : 2 * (alpha - 128);
    return (pixel & 0xFFFFFF) | stretched << 24;
}

void StretchBlock(u32* block, ImgUnpackMode mode) {
    u32 texels[16] = {};
    DxtUnpackAlpha8(texels, block);
    for (u32& texel : texels)
        texel = StretchAlpha(texel, mode);
    DxtPackAlpha8(block, texels);
}

}  // namespace

void ImgUnpackLevels(u8* const* levels, ImgFormat format, const ImgSize& size, u32 levelCount, ImgUnpackMode mode) {
    ASSERT(format == IMG_ARGB_8888 || format == IMG_DXT5);
    ASSERT(mode == IMG_UNPACK_HIGH || mode == IMG_UNPACK_LOW);
    for (u32 level = 0; level < levelCount; ++level) {
        u32* words = reinterpret_cast<u32*>(levels[level]);
        u32* const end = words + ImgCalcLevelBytes(format, size, level) / sizeof(u32);
        if (format == IMG_ARGB_8888) {
            for (u32* pixel = words; pixel != end; ++pixel)
                *pixel = StretchAlpha(*pixel, mode);
            continue;
        }
        constexpr u32 blockWords = 4;
        for (u32* block = words; block != end; block += blockWords) {
            // Don't change blocks whose endpoint a0 is 0, because the game's textures were made for this exception.
            const u32 a0 = block[0] & 0xFF;
            if (a0 != 0)
                StretchBlock(block, mode);
        }
    }
}
