#pragma once
#include "Engine/Image/ImgFile.h"

bool ImgBmpProbe(ImgBytes data, ImgFileInfo& info);
void ImgBmpDecode(ImgBytes data, const ImgFileInfo& info, u8* const* levels, u32* palette);
bool ImgBmpWrite(const u8* const* levels, const u32* palette, ImgFormat format, const ImgSize& size, u32 levelCount,
                 TArray<u8>& out);
// The same, run-length coded where the format allows it and it helps.
bool ImgRleWrite(const u8* const* levels, const u32* palette, ImgFormat format, const ImgSize& size, u32 levelCount,
                 TArray<u8>& out);
