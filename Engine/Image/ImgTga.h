/*
 * Declares the TGA codec; ImgTgaProbe fills the info that ImgTgaDecode takes, and decoding writes
 * into buffers the caller supplies.
 */
#pragma once
#include "Engine/Image/ImgFile.h"

bool ImgTgaProbe(ImgBytes data, ImgFileInfo& info);
void ImgTgaDecode(ImgBytes data, const ImgFileInfo& info, u8* const* levels, u32* palette);
bool ImgTgaWrite(const u8* const* levels, const u32* palette, ImgFormat format, const ImgSize& size, u32 levelCount,
                 TArray<u8>& file);
