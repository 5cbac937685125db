#pragma once
#include "Engine/Image/ImgFile.h"

// The textures of the world: levels of DXT blocks, in which blocks that are transparent, of one alpha or of one
// colour are coded as runs.

constexpr u32 IMG_ATEX_MAGIC = 0x58455441;  // "ATEX"
constexpr u32 IMG_ATTX_MAGIC = 0x58545441;  // "ATTX": the borders of four tiles are left out and mirrored again

bool ImgAtexProbe(ImgBytes data, ImgFileInfo& info);
void ImgAtexDecode(ImgBytes data, const ImgFileInfo& info, u8* const* levels, u32* palette);

bool ImgAtexEncode(const u8* const* levels, ImgFormat format, const ImgSize& size, u32 levelCount, u32 magic,
                   TArray<u8>& out);
bool ImgAtexWrite(const u8* const* levels, const u32* palette, ImgFormat format, const ImgSize& size, u32 levelCount,
                  TArray<u8>& out);
bool ImgAttxWrite(const u8* const* levels, const u32* palette, ImgFormat format, const ImgSize& size, u32 levelCount,
                  TArray<u8>& out);
