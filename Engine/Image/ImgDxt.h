#pragma once
#include "Base/rtl/Types.h"

// Encodes and decodes blocks of 4 x 4 texels. Decoded texels are arrays of 16 colours 0xAARRGGBB, row by row.
//
// A colour block is {u16 c0, u16 c1, u32 indices}: two RGB 565 colours and a 2-bit index for each texel, the first
// texel in the lowest bits. If c0 > c1, indices 2 and 3 are the colours at one third and two thirds of the way from c0
// to c1. Otherwise both are the average of c0 and c1, except that index 3 is transparent in DXT1.
//
// An explicit alpha block has 4 bits for each texel. An interpolated alpha block has two bytes, a0 and a1, and a 3-bit
// code for each texel. If a0 > a1, codes 2 to 7 are six steps from a0 to a1. Otherwise codes 2 to 5 are four steps from
// a0 to a1, and codes 6 and 7 mean 0 and 255.
//
// If a format has both blocks, the alpha block comes first.

enum DxtLayout : u32 {
    DXT_LAYOUT_OPAQUE,        // only a colour block; all texels are opaque
    DXT_LAYOUT_COLOR,         // only a colour block; texels with an alpha of 128 or more are opaque (DXT1)
    DXT_LAYOUT_EXPLICIT,      // explicit alpha block, colour block (DXT2, DXT3)
    DXT_LAYOUT_INTERPOLATED,  // interpolated alpha block, colour block (DXT4, DXT5 and the formats derived from them)
};

enum DxtAlphaMode : u32 {
    DXT_ALPHA_STRAIGHT,
    DXT_ALPHA_PREMULTIPLIED,
    DXT_ALPHA_INTENSITY,  // the alpha block scales the colour; all texels are opaque
    DXT_ALPHA_ONLY,       // no colour block
};

// Encodes 16 texels and overwrites them, because they also serve as working memory. `wordCount` receives the number of
// values written to `block`, 2 or 4.
void DxtEncodeBlock(u32* block, u32& wordCount, u32* texels, DxtLayout layout, DxtAlphaMode mode);
void DxtDecodeBlock(u32* texels, const u32* block, DxtLayout layout, DxtAlphaMode mode);

// Encode and decode only the alpha block: Alpha4 an explicit one, Alpha8 an interpolated one. Decoding keeps the colour
// of the texels.
void DxtPackAlpha4(u32* block, const u32* texels);
void DxtPackAlpha8(u32* block, const u32* texels);
void DxtUnpackAlpha4(u32* texels, const u32* block);
void DxtUnpackAlpha8(u32* texels, const u32* block);

// Encodes the colour block that is closest to a single colour.
void DxtEncodeSolidBlock(u32* block, u32 color, bool allowThreeColors);
// Encodes the alpha block of a single alpha value.
void DxtSolidAlphaBlock(u32* block, u32 alpha);
