#pragma once
#include "Engine/Image/ImgBlt.h"
#include "Engine/Image/ImgBltRect.h"
#include "Engine/Image/ImgMem.h"

// Images as the rest of the client uses them: made, loaded, converted and saved. No state; any thread may call.

template <typename T> class TArray;
struct AtexBloatState;

// A level count of 0 is the full chain.
ImgMipChain GrImageAlloc(ImgFormat format, const ImgSize& size, u32 levels, u32** palette);
void GrImageFree(ImgMipChain chain);
u32 GrImageMaxLevels(const ImgSize& size);

// Converts whole levels of one size; the flags are those of ImgBlt. A level count of 0 is every level.
void GrImageBlt(u8* const* dstLevels, const u32* dstPalette, ImgFormat dstFormat, const u8* const* srcLevels,
                const u32* srcPalette, ImgFormat srcFormat, const ImgSize& size, u32 levels, u32 flags);

// Copies a rectangle into every level. A level count of 0 is every level that both images have.
void GrImageBltRect(u8* const* dstLevels, const u32* dstPalette, ImgFormat dstFormat, const ImgSize& dstPoint,
                    const ImgSize& dstSize, const u8* const* srcLevels, const u32* srcPalette, ImgFormat srcFormat,
                    const ImgRect& srcRect, const ImgSize& srcSize, u32 levels, u32 flags);

// Resamples one level.
void GrImageScale(u8* dst, const u32* dstPalette, ImgFormat dstFormat, const ImgSize& dstSize, const u8* src,
                  const u32* srcPalette, ImgFormat srcFormat, const ImgSize& srcSize, f32 sharpness);

// Builds the levels from first (at least 1) up to end, each from the one before. An end of 0 is the full chain.
void GrImageGenerateMips(u8* const* levels, ImgFormat format, const ImgSize& size, u32 first, u32 end);

// The chain has room for every level that the size allows, so that a texture can adopt it; the level count
// tells how many were loaded. Without a palette output a palettised image is expanded to RGB or ARGB.
// False, null and IMG_NONE for what can't be read; the log tells.
bool GrImageLoadMemory(size_t bytes, const void* data, ImgMipChain* chain, u32** palette, ImgFormat* format,
                       ImgSize* size, u32* levels);
bool GrImageLoadFile(const char16_t* name, ImgMipChain* chain, u32** palette, ImgFormat* format, ImgSize* size,
                     u32* levels);
bool GrImageLoadCubeMemory(size_t bytes, const void* data, ImgCubeChain* cube, ImgFormat* format, ImgSize* size,
                           u32* levels);

// The type is a file name's extension: "atex", "attx", "bmp", "dcx", "dds", "jpg", "pcx", "psd", "raw", "rle", "tga".
bool GrImageSaveMemory(TArray<u8>& out, const char* type, const u8* const* levels, const u32* palette,
                       ImgFormat format, const ImgSize& size, u32 levelCount);
bool GrImageSaveFile(const char16_t* name, const u8* const* levels, const u32* palette, ImgFormat format,
                     const ImgSize& size, u32 levelCount);

// Gives a texture that came with its largest level alone all its levels. With a state, which starts as null,
// each call does one step, and the result is complete when the state is null again. False when it is no texture.
bool GrImageBloat(size_t bytes, const void* data, TArray<u8>& out, AtexBloatState** state);
