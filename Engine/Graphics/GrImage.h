#pragma once
#include "Engine/Image/ImgBlt.h"
#include "Engine/Image/ImgBltRect.h"
#include "Engine/Image/ImgMem.h"

// Creates, loads, converts and saves images. These functions may be called on any thread.

template <typename T> class TArray;
struct AtexBloatState;

// A level count of 0 means all levels.
ImgMipChain GrImageAlloc(ImgFormat format, const ImgSize& size, u32 levelCount, u32** palette);
void GrImageFree(ImgMipChain chain);
u32 GrImageMaxLevels(const ImgSize& size);

// Converts the pixels of an image to the format of another one, which has the same size. The flags are those of ImgBlt.
// A level count of 0 means all levels.
void GrImageBlt(u8* const* dstLevels, const u32* dstPalette, ImgFormat dstFormat, const u8* const* srcLevels,
                const u32* srcPalette, ImgFormat srcFormat, const ImgSize& size, u32 levelCount, u32 flags);

// Copies a rectangle to every level. A level count of 0 means all levels that both images have.
void GrImageBltRect(u8* const* dstLevels, const u32* dstPalette, ImgFormat dstFormat, const ImgSize& dstPoint,
                    const ImgSize& dstSize, const u8* const* srcLevels, const u32* srcPalette, ImgFormat srcFormat,
                    const ImgRect& srcRect, const ImgSize& srcSize, u32 levelCount, u32 flags);

// Scales one level.
void GrImageScale(u8* dst, const u32* dstPalette, ImgFormat dstFormat, const ImgSize& dstSize, const u8* src,
                  const u32* srcPalette, ImgFormat srcFormat, const ImgSize& srcSize, f32 sharpness);

// Generates the levels from `first` (at least 1) up to but not including `end`, each from the previous one. If `end` is
// 0, all remaining levels are generated.
void GrImageGenerateMips(u8* const* levels, ImgFormat format, const ImgSize& size, u32 first, u32 end);

// The chain has space for all levels, so that a texture can use it as it is; `levelCount` receives the number of loaded
// ones. If `palette` is null, an image with a palette is converted to RGB or ARGB. If the data can't be read, this is
// logged, the functions return false, and the format is IMG_NONE.
bool GrImageLoadMemory(size_t bytes, const void* data, ImgMipChain* chain, u32** palette, ImgFormat* format,
                       ImgSize* size, u32* levelCount);
bool GrImageLoadFile(const char16_t* name, ImgMipChain* chain, u32** palette, ImgFormat* format, ImgSize* size,
                     u32* levelCount);
bool GrImageLoadCubeMemory(size_t bytes, const void* data, ImgCubeChain* cube, ImgFormat* format, ImgSize* size,
                           u32* levelCount);

// `type` is a file name extension: "atex", "attx", "bmp", "dcx", "dds", "jpg", "pcx", "psd", "raw", "rle" or "tga".
bool GrImageSaveMemory(TArray<u8>& fileData, const char* type, const u8* const* levels, const u32* palette,
                       ImgFormat format, const ImgSize& size, u32 levelCount);
bool GrImageSaveFile(const char16_t* name, const u8* const* levels, const u32* palette, ImgFormat format,
                     const ImgSize& size, u32 levelCount);

// Adds the missing levels to a texture file that has only the largest one. If `state` isn't null, each call does one
// step: `*state` must be null at first, and is null again when the result is complete. Returns false if the file isn't
// a texture.
bool GrImageBloat(size_t bytes, const void* data, TArray<u8>& result, AtexBloatState** state);
