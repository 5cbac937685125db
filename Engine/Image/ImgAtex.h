#pragma once
#include "Engine/Image/ImgFile.h"

// The file format of the world's textures. Their levels consist of DXT blocks. Runs of blocks that are transparent, or
// have a single alpha value or colour, are compressed.

constexpr u32 IMG_ATEX_MAGIC = 0x58455441;  // "ATEX"
constexpr u32 IMG_ATTX_MAGIC = 0x58545441;  // "ATTX": without the borders of its four tiles, which are mirrored on
                                            // loading

bool ImgAtexProbe(ImgBytes data, ImgFileInfo& info);
void ImgAtexDecode(ImgBytes data, const ImgFileInfo& info, u8* const* levels, u32* palette);

bool ImgAtexEncode(const u8* const* levels, ImgFormat format, const ImgSize& size, u32 levelCount, u32 magic,
                   TArray<u8>& file);
bool ImgAtexWrite(const u8* const* levels, const u32* palette, ImgFormat format, const ImgSize& size, u32 levelCount,
                  TArray<u8>& file);
bool ImgAttxWrite(const u8* const* levels, const u32* palette, ImgFormat format, const ImgSize& size, u32 levelCount,
                  TArray<u8>& file);
