#include "Engine/Image/ImgSample.h"

#include "Base/rtl/Math.h"

u32 ImgSampleAlpha(const u8* pixels, ImgFormat format, const ImgSize& size, f32 u, f32 v) {
    ASSERT(pixels);
    ASSERT(format == IMG_DXT5);
    ASSERT(size.width != 0 && size.height != 0);
    ASSERT(u >= 0 && u <= 1 && v >= 0 && v <= 1);

    const u32 x = MathFloorU(static_cast<f32>(size.width - 1) * u);
    const u32 y = MathFloorU(static_cast<f32>(size.height - 1) * v);
    const u8* block = pixels + 16 * (size_t(y / 4) * ((size.width + 3) / 4) + x / 4);
    const u32 texel = 4 * (y % 4) + x % 4;
    // The codes of eight texels fill three bytes.
    const u8* codes = block + 2 + 3 * (texel / 8);
    const u32 code = u32(codes[0] | codes[1] << 8 | codes[2] << 16) >> (3 * (texel % 8)) & 7;

    const u32 a0 = block[0];
    const u32 a1 = block[1];
    if (code < 2)
        return code ? a1 : a0;
    if (a0 > a1)
        return ((8 - code) * a0 + (code - 1) * a1 + 3) / 7;
    if (code >= 6)
        return code == 6 ? 0 : 255;
    // DxtUnpackAlpha8 adds only 2 here, so its result can be lower by 1.
    return ((6 - code) * a0 + (code - 1) * a1 + 3) / 5;
}
