#pragma once
#include "Engine/Image/ImgFmt.h"

// Resamples an ARGB 8888 image by cubic convolution. The image wraps around at its borders, like a texture. With a
// sharpness of 0, the result doesn't overshoot at sudden changes of colour. Textures are reduced with a sharpness of 1.
void ImgScaleResample(u32* target, const ImgSize& targetSize, const u32* source, const ImgSize& sourceSize,
                      f32 sharpness);
