#pragma once
#include "Base/rtl/Types.h"

// JPEG encoding: baseline, colour at half resolution in both directions.

using HostWrite = void (*)(void* user, const void* data, u32 size);    // called for each part of the file, in order

// Pixels are blue, green, red, unused, top row first. Quality is 1 to 100. Returns false if the width or height is 0 or
// above 65,500.
bool HostJpegEncode(const u8* pixels, u32 width, u32 height, u32 pitch, u32 quality, HostWrite write, void* user);
