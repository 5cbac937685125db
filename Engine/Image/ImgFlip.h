#pragma once
#include "Engine/Image/ImgCalc.h"

// Mirrors every level of an image in place; both directions together are a half turn.
void ImgFlipLevels(u8* const* levels, ImgFormat format, const ImgSize& size, u32 levelCount, bool horizontal,
                   bool vertical);

// Mirrors the texels of one block of a block format: those of its upper left part of this size.
void ImgFlipBlock(u8* block, ImgFormat format, const ImgSize& size, bool horizontal, bool vertical);
