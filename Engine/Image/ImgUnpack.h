#pragma once
#include "Engine/Image/ImgCalc.h"

// An alpha channel can carry two signals, one in its lower and one in its upper half.
enum ImgUnpackMode : u32 {
    IMG_UNPACK_HIGH,  // 128 to 255 is stretched over the whole range, what lies below becomes 0
    IMG_UNPACK_LOW,   // 0 to 127 is stretched over the whole range, what lies above becomes 255
};

// Keeps one of the two signals, in place. ARGB 8888 and DXT5 only.
void ImgUnpackLevels(u8* const* levels, ImgFormat format, const ImgSize& size, u32 levelCount, ImgUnpackMode mode);
