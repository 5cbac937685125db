#pragma once
#include "Base/rtl/Types.h"

// Images, from a file to what the renderer takes. It needs nothing of the renderer itself.
//
// An image is a chain of levels, the largest first, each half as large as the one before (ImgCalc.h), in one block of
// memory (ImgMem.h). Each type of file has a reader and a writer (ImgFile.h). ImgBlt.h turns any format into any other
// and lays one image over another; the rest changes images in place: their colours (ImgAdj.h), their levels (ImgMip.h),
// their sides (ImgFlip.h). Sizes are pixels, of which the block formats code 4 x 4 at once.
//
// These are the formats of the pixels, and what each of them holds.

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
    IMG_DXT2,  // as DXT3, colour premultiplied by alpha
    IMG_DXT3,
    IMG_DXT4,  // as DXT5, colour premultiplied by alpha
    IMG_DXT5,
    IMG_DXTA,  // the alpha block of DXT5 alone
    IMG_DXTL,  // opaque colour, scaled by an intensity that stands in the alpha block
    IMG_DXTN,  // a normal map: red in the alpha block, green and blue in the colour block
    IMG_FORMATS,
    IMG_NONE = IMG_FORMATS,  // what a search answers that finds no format
};

enum ImgFmtFlags : u32 {
    IMG_FMT_BLOCK = 0x001,       // stored in blocks of 4 x 4 pixels; sizes and pitches count whole blocks
    IMG_FMT_DIRECT = 0x002,      // one integer for each pixel, blue in its lowest bits, then green, red, alpha
    IMG_FMT_LUMINANCE = 0x004,   // one integer for each pixel, luminance in its lowest bits, then alpha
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

// The first format with these masks, or IMG_NONE. 24-bit pixels have the masks of XRGB 8888: who reads
// them has to look at the bit count as well.
ImgFormat ImgFmtFindByMasks(const ImgMasks& masks, bool luminance);

// One pixel, in the low bits. Both formats must be direct or luminance formats.
u32 ImgFmtConvertPixel(ImgFormat target, ImgFormat source, u32 pixel);
