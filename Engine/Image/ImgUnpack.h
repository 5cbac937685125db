#pragma once
#include "Engine/Image/ImgCalc.h"

// An alpha channel can contain two signals, one in its lower and one in its upper half.
enum ImgUnpackMode : u32 {
    IMG_UNPACK_HIGH,  // stretches 128 to 255 to the full range; smaller values become 0
    IMG_UNPACK_LOW,   // stretches 0 to 127 to the full range; larger values become 255
};

// Replaces the alpha channel with the signal that `mode` selects, in place. Supports only ARGB 8888 and DXT5.
void ImgUnpackLevels(u8* const* levels, ImgFormat format, const ImgSize& size, u32 levelCount, ImgUnpackMode mode);
