#pragma once
#include "Engine/Image/ImgFmt.h"

// The alpha (0 to 255) of the texel at a coordinate from 0 to 1 of one DXT5 level.
u32 ImgSampleAlpha(const u8* pixels, ImgFormat format, const ImgSize& size, f32 u, f32 v);
