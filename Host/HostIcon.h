#pragma once
#include "Base/rtl/Types.h"

#include <string>

// Images are arrays of 0xAARRGGBB pixels, with the top row first.

constexpr u32 HostIconSize = 64;
const u32* HostIconPixels();                          // the program's icon
std::string HostPngMake(const u32* pixels, u32 width, u32 height);        // a PNG file, or "" if that fails
