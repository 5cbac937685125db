#pragma once
#include "Base/rtl/Types.h"

#include <string>

// Pictures are alpha, red, green, blue from the highest byte down, top row first.

constexpr u32 HostIconSize = 64;
const u32* HostIconPixels();                          // the program's
std::string HostPngMake(const u32* pixels, u32 width, u32 height);        // a file; less than 16,384 wide
