#pragma once
#include "Engine/Image/ImgFmt.h"

#include <span>

// How the textures of a character are assembled from those of its components. A character has one texture of each type
// (CompositeBlit). A component's type determines which part of the body it covers.

constexpr u32 COMPOSITE_TEXTURES = 6, COMPOSITE_TYPES = 20, COMPOSITE_PARTS = 8, COMPOSITE_NO_PART = 8;
struct CompositeSize { u32 width, height; };
struct CompositeRect { u32 left, top, right, bottom; };
CompositeSize ConstCompositeGetSize(u32 texture);
ImgFormat ConstCompositeGetSizeValue(u32 texture);
u32 ConstCompositeGetPartNumber(u32 type);          // or COMPOSITE_NO_PART
std::span<const CompositeRect> ConstCompositeGetRects(u32 profession, u32 sex, u32 texture, u32 part);
