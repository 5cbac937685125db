#include "Engine/Image/ImgSample.h"

#include "Base/rtl/Math.h"

namespace {

// Returns the alpha that a code stands for (see ImgDxt.h). If a0 <= a1, the result can be higher by 1 than that of
// DxtUnpackAlpha8, because this function adds 3 before the division, not 2.
u32 DecodeAlpha(u32 a0, u32 a1, u32 code) {
    if (code == 0)
        return a0;
    if (code == 1)
        return a1;
    if (a0 > a1)
        return ((8 - code) * a0 + (code - 1) * a1 + 3) / 7;
    if (code == 6)
        return 0;
    if (code == 7)
        return 255;
    return ((6 - code) * a0 + (code - 1) * a1 + 3) / 5;
}

}  // namespace

u32 ImgSampleAlpha(const u8* pixels, ImgFormat format, const ImgSize& size, f32 u, f32 v) {
    ASSERT(pixels);
    ASSERT(format == IMG_DXT5);
    ASSERT(size.width != 0 && size.height != 0);
    ASSERT(u >= 0 && u <= 1 && v >= 0 && v <= 1);

    const u32 x = MathFloorU(static_cast<f32>(size.width - 1) * u);
    const u32 y = MathFloorU(static_cast<f32>(size.height - 1) * v);
    constexpr u32 blockBytes = 16;
    const u32 columns = (size.width + 3) / 4;
    const u8* block = pixels + blockBytes * (size_t(y / 4) * columns + x / 4);
    const u32 texel = 4 * (y % 4) + x % 4;
    // The codes follow the two endpoints. Those of eight texels fill three bytes.
    const u8* codeBytes = block + 2 + 3 * (texel / 8);
    const u32 codes = u32(codeBytes[0] | codeBytes[1] << 8 | codeBytes[2] << 16);
    return DecodeAlpha(block[0], block[1], codes >> (3 * (texel % 8)) & 7);
}
