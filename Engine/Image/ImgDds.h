#pragma once
#include "Engine/Image/ImgFile.h"
#include "Engine/Image/ImgMem.h"

enum ImgDdsKind : u32 { IMG_DDS_PLAIN, IMG_DDS_VOLUME, IMG_DDS_CUBE };

bool ImgDdsProbe(ImgBytes data, ImgFileInfo& info, ImgDdsKind& kind);
// Decodes only the first face of a cube.
void ImgDdsDecode(ImgBytes data, const ImgFileInfo& info, u8* const* levels, u32* palette);
void ImgDdsDecodeCube(ImgBytes data, const ImgFileInfo& info, ImgCubeChain cube);
bool ImgDdsWrite(const u8* const* levels, const u32* palette, ImgFormat format, const ImgSize& size, u32 levelCount,
                 TArray<u8>& file);

// Writes the pixels alone, without a header.
bool ImgRawWrite(const u8* const* levels, const u32* palette, ImgFormat format, const ImgSize& size, u32 levelCount,
                 TArray<u8>& file);
