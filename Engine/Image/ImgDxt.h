#pragma once
#include "Base/rtl/Types.h"

// The codec of the 4 x 4 block formats. Texels are 16 colours 0xAARRGGBB in row order.
//
// A colour block is {u16 c0, u16 c1, u32 indices}: two RGB 565 colours and 2 bits for each texel, the first
// in the lowest bits. With c0 > c1, indices 2 and 3 are the colours at one and two thirds between them; else
// both are the middle, and index 3 is transparent in DXT1.
// An explicit alpha block has 4 bits for each texel. An interpolated alpha block has two bytes a0 and a1 and
// 3 bits for each texel: with a0 > a1 six steps lie between them; else four, and codes 6 and 7 mean 0 and 255.
// The 16-byte formats have the alpha block first.

enum DxtLayout : u32 {
    DXT_LAYOUT_OPAQUE,    // a colour block alone, every texel opaque
    DXT_LAYOUT_COLOR,     // a colour block alone, alpha 128 and above is opaque (DXT1)
    DXT_LAYOUT_EXPLICIT,  // explicit alpha, colour (DXT2, DXT3)
    DXT_LAYOUT_INTERPOLATED,  // interpolated alpha, colour (DXT4, DXT5 and the formats made after them)
};

enum DxtAlphaMode : u32 {
    DXT_ALPHA_STRAIGHT,
    DXT_ALPHA_PREMULTIPLIED,
    DXT_ALPHA_INTENSITY,  // the alpha block scales the colour, all texels are opaque
    DXT_ALPHA_ONLY,       // no colour block
};

// The texels are changed: they serve as working space. Count gets the number of words written, 2 or 4.
void DxtEncodeBlock(u32* out, u32& count, u32* texels, DxtLayout layout, DxtAlphaMode mode);
void DxtDecodeBlock(u32* texels, const u32* block, DxtLayout layout, DxtAlphaMode mode);

void DxtPackAlpha4(u32* out, const u32* texels);
void DxtPackAlpha8(u32* out, const u32* texels);
// These replace the alpha of the texels and keep their colour.
void DxtUnpackAlpha4(u32* texels, const u32* block);
void DxtUnpackAlpha8(u32* texels, const u32* block);

// The colour block that comes nearest to one colour, and the alpha block of one alpha.
void DxtEncodeSolidBlock(u32* out, u32 color, bool threeColorAllowed);
void DxtSolidAlphaBlock(u32* out, u32 alpha);
