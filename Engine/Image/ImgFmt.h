#pragma once
#include "Base/rtl/Types.h"

// Images, from the file to the format that the renderer needs. This folder doesn't depend on the renderer.
//
// An image is a chain of levels in one block of memory (ImgMem.h). The largest level comes first, and each further
// level is half as large as the one before (ImgCalc.h). Each type of file has a reader and a writer (ImgFile.h).
// ImgBlt.h converts images between formats and composites them. Other modules change images in place: their colours
// (ImgAdj.h), their levels (ImgMip.h) and their orientation (ImgFlip.h). Sizes are in pixels, even in formats that
// store blocks of 4 x 4 pixels.
//
// This header defines the pixel formats and their properties.

enum ImgFormat : u32 {
    IMG_ARGB_8888,
    IMG_XRGB_8888,
    IMG_ARGB_4444,
    IMG_ARGB_1555,
    IMG_RGB_888,
    IMG_RGB_565,
    IMG_RGB_555,
    IMG_R_32F,
    IMG_AL_88,
    IMG_AL_44,
    IMG_AL_8,
    IMG_L_8,
    IMG_A_8,
    IMG_P_8,
    IMG_VU_88,
    IMG_DXT1,
    IMG_DXT2,  // like DXT3, but colours are premultiplied by alpha
    IMG_DXT3,
    IMG_DXT4,  // like DXT5, but colours are premultiplied by alpha
    IMG_DXT5,
    IMG_DXTA,  // only the alpha block of DXT5
    IMG_DXTL,  // opaque colours, scaled by an intensity in the alpha block
    IMG_DXTN,  // a normal map: red in the alpha block, green and blue in the colour block
    IMG_FORMAT_COUNT,  // the number of formats
    IMG_NONE = IMG_FORMAT_COUNT,  // returned by searches that find no format
};

enum ImgFmtFlags : u32 {
    IMG_FMT_BLOCK = 0x001,       // stored in whole blocks of 4 x 4 pixels
    IMG_FMT_DIRECT = 0x002,      // one integer per pixel: blue in the lowest bits, then green, red, alpha
    IMG_FMT_LUMINANCE = 0x004,   // one integer per pixel: luminance in the lowest bits, then alpha
    IMG_FMT_PALETTE = 0x008,     // indices into 256 colours 0xAARRGGBB
    IMG_FMT_COLOR = 0x010,
    IMG_FMT_ALPHA = 0x020,
    IMG_FMT_ALPHA_1BIT = 0x040,
    IMG_FMT_ALPHA_NBIT = 0x080,
    IMG_FMT_INTENSITY = 0x100,   // a single grey channel
    IMG_FMT_NORMAL = 0x200,
    IMG_FMT_SIGNED = 0x400,
};

struct ImgSize {
    u32 width = 0;
    u32 height = 0;
    bool operator==(const ImgSize&) const = default;
};

struct ImgMasks {
    u32 blue = 0;
    u32 green = 0;
    u32 red = 0;  // or luminance
    u32 alpha = 0;
    bool operator==(const ImgMasks&) const = default;
};

u32 ImgFmtGetFlags(ImgFormat format);
u32 ImgFmtGetBitsPerPixel(ImgFormat format);
u32 ImgFmtGetAlphaBits(ImgFormat format);
ImgSize ImgFmtGetBlockSize(ImgFormat format);
ImgMasks ImgFmtGetChannelMasks(ImgFormat format);
const char16_t* ImgFmtGetName(ImgFormat format);

// Returns the first format with these masks, or IMG_NONE. 24-bit pixels have the same masks as XRGB 8888, so the caller
// has to check the number of bits as well.
ImgFormat ImgFmtFindByMasks(const ImgMasks& masks, bool isLuminance);

// Converts one pixel, which is in the lowest bits. Both formats must be direct or luminance formats.
u32 ImgFmtConvertPixel(ImgFormat target, ImgFormat source, u32 pixel);
