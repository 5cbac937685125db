#pragma once
#include "Engine/Image/ImgFile.h"

// XRGB 8888 only; there is no reader.
bool ImgJpegWrite(const u8* const* levels, const u32* palette, ImgFormat format, const ImgSize& size, u32 levelCount,
                  TArray<u8>& out);
