/*
 * Declares two codecs with the same three steps: a probe fills in the `ImgFileInfo` that the
 * decoder then takes, and a writer puts the levels into a byte array.
 */
#pragma once
#include "Engine/Image/ImgFile.h"

bool ImgPcxProbe(ImgBytes data, ImgFileInfo& info);
void ImgPcxDecode(ImgBytes data, const ImgFileInfo& info, u8* const* levels, u32* palette);
bool ImgPcxWrite(const u8* const* levels, const u32* palette, ImgFormat format, const ImgSize& size, u32 levelCount,
                 TArray<u8>& file);

// A DCX file contains several PCX images, here one for each level.
bool ImgDcxProbe(ImgBytes data, ImgFileInfo& info);
void ImgDcxDecode(ImgBytes data, const ImgFileInfo& info, u8* const* levels, u32* palette);
bool ImgDcxWrite(const u8* const* levels, const u32* palette, ImgFormat format, const ImgSize& size, u32 levelCount,
                 TArray<u8>& file);
