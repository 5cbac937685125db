#pragma once
#include "Engine/Image/ImgFmt.h"

// Resamples an ARGB 8888 image by cubic convolution. Edges wrap around, as in textures. A sharpness of 0 doesn't
// overshoot at edges; 1 is used to reduce textures.
void ImgScaleResample(u32* target, const ImgSize& targetSize, const u32* source, const ImgSize& sourceSize,
                      f32 sharpness);
