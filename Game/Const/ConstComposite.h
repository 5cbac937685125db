#pragma once
#include "Engine/Image/ImgFmt.h"

#include <span>

// How the texture of a character is assembled from those of its parts.

constexpr u32 COMPOSITE_SIZES = 6, COMPOSITE_TYPES = 20, COMPOSITE_PARTS = 8, COMPOSITE_NO_PART = 8;
struct CompositeSize { u32 width, height; };
struct CompositeRect { u32 left, top, right, bottom; };
CompositeSize ConstCompositeGetSize(u32 size);
ImgFormat ConstCompositeGetSizeValue(u32 size);
u32 ConstCompositeGetPartNumber(u32 type);
std::span<const CompositeRect> ConstCompositeGetRects(u32 profession, u32 sex, u32 size, u32 part);
