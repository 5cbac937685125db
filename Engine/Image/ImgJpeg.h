#pragma once
#include "Engine/Image/ImgFile.h"

// Supports only XRGB 8888. There is no reader for JPEG files.
bool ImgJpegWrite(const u8* const* levels, const u32* palette, ImgFormat format, const ImgSize& size, u32 levelCount,
                  TArray<u8>& file);
