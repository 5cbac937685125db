#pragma once
#include "Base/rtl/Types.h"

// JPEG encoding: baseline, colour at half resolution in both directions.

using HostWrite = void (*)(void* user, const void* data, u32 size);    // called with one piece after the other

// Pixels are blue, green, red, unused, top row first. Quality is 1 to 100. False for a side of 0 or above 65,500.
bool HostJpegEncode(const u8* pixels, u32 width, u32 height, u32 pitch, u32 quality, HostWrite write, void* user);
