#pragma once
#include "Engine/Image/ImgFmt.h"

// Resamples an ARGB 8888 image by cubic convolution; edges wrap around, as textures do. The larger the
// parameter, the sharper the result: 0 does not overshoot, 1 is what textures are reduced with.
void ImgScaleResample(u32* target, const ImgSize& targetSize, const u32* source, const ImgSize& sourceSize,
                      f32 sharpness);
