#pragma once
#include "Base/rtl/Types.h"

// JPEG encoding.

using HostWrite = void (*)(void* user, const void* data, u32 size);
bool HostJpegEncode(const u8* pixels, u32 width, u32 height, u32 pitch, u32 quality, HostWrite write, void* user);
