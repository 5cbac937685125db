#pragma once
#include "Engine/Image/ImgFile.h"

bool ImgBmpProbe(ImgBytes data, ImgFileInfo& info);
void ImgBmpDecode(ImgBytes data, const ImgFileInfo& info, u8* const* levels, u32* palette);
bool ImgBmpWrite(const u8* const* levels, const u32* palette, ImgFormat format, const ImgSize& size, u32 levelCount,
                 TArray<u8>& file);
// Like ImgBmpWrite, but compresses the pixels (RLE) if the format supports it and the file becomes smaller.
bool ImgRleWrite(const u8* const* levels, const u32* palette, ImgFormat format, const ImgSize& size, u32 levelCount,
                 TArray<u8>& file);
