#pragma once
#include "Engine/Image/ImgCalc.h"

// Mirrors every level of an image in place. Both directions together rotate the image by 180 degrees.
void ImgFlipLevels(u8* const* levels, ImgFormat format, const ImgSize& size, u32 levelCount, bool horizontal,
                   bool vertical);

// Mirrors the texels of one block. `size` is the size of the area to mirror, which starts in the block's upper left
// corner.
void ImgFlipBlock(u8* block, ImgFormat format, const ImgSize& size, bool horizontal, bool vertical);
