#pragma once
#include "Engine/Image/ImgFmt.h"

// Returns the alpha (0 to 255) of a texel in a DXT5 level. The coordinates are from 0 to 1.
u32 ImgSampleAlpha(const u8* pixels, ImgFormat format, const ImgSize& size, f32 u, f32 v);
