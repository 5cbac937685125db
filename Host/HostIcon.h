#pragma once
#include "Base/rtl/Types.h"

#include <string>

// Images have alpha, red, green and blue from the highest byte down, top row first.

constexpr u32 HostIconSize = 64;
const u32* HostIconPixels();                          // the program's icon
std::string HostPngMake(const u32* pixels, u32 width, u32 height);        // a PNG file; width below 16,384
