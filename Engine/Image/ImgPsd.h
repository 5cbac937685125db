/*
 * Declares the PSD codec, in which ImgPsdDecode relies on the format and size that ImgPsdProbe
 * found.
 */
#pragma once
#include "Engine/Image/ImgFile.h"

bool ImgPsdProbe(ImgBytes data, ImgFileInfo& info);
void ImgPsdDecode(ImgBytes data, const ImgFileInfo& info, u8* const* levels, u32* palette);
bool ImgPsdWrite(const u8* const* levels, const u32* palette, ImgFormat format, const ImgSize& size, u32 levelCount,
                 TArray<u8>& file);
