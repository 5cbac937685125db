#pragma once
#include "Engine/Graphics/GrTypes.h"

// Textures. Those from files are shared if they have the same name. They are transparent until the file has been read,
// and if it is missing.

HGrTexture GrTextureCreate(const u8* const* levels, ImgFormat format, const ImgSize& size, u32 levelCount, u32 flags);
HGrTexture GrTextureCreateEmpty(ImgFormat format, const ImgSize& size, u32 levelCount, u32 flags);
HGrTexture GrTextureCreateFromFile(const char16_t* name, u32 flags);
HGrTexture GrTextureCreateSolid(GrColor color, u32 flags);
HGrTexture GrTextureCreateSolidDefault(GrColor color);
HGrTexture GrTextureCreateRenderTarget(const ImgSize& size, u32 alpha);
HGrTexture GrTextureCreateRenderTargetFmt(const ImgSize& size, ImgFormat format, u32 highPriority);
void GrTextureResizeRenderTarget(HGrTexture texture, const ImgSize& size, ImgFormat format);
HGrTexture GrTextureDuplicateHandle(HGrTexture texture);
bool GrTextureIsReady(HGrTexture texture);        // its file has been read, and no changes are pending
u32  GrTextureSampleAlpha(HGrTexture texture, const Vec2& uv, u32 level);

HGrTextureCube GrTextureCubeCreate(const u8* const* const* faces, ImgFormat format, const ImgSize& size,
                                   u32 levelCount, u32 flags);
HGrTextureCube GrTextureCubeCreateFromFile(const char16_t* name, u32 flags);
HGrTextureCube GrTextureCubeCreateSolid(GrColor color, u32 flags);

// Changes are carried out in the order of the calls, as soon as the images that they need are loaded.
void GrTextureAdjust(HGrTexture texture, f32 brightness, f32 contrast, f32 hue, f32 saturation, f32 value);
void GrTextureBlt(HGrTexture target, const GrPointU& point, HGrTexture source, const GrRectU& rect, u32 sourceLevel,
                  u32 flags);
void GrTextureBltFull(HGrTexture target, const GrPointU& point, HGrTexture source, u32 flags);
void GrTextureUnpack(HGrTexture texture, u32 variant);
// Removes the largest mip level. If `markDirty` is true, the devices then fetch the texture again.
void GrTextureRemoveLevel(HGrTexture texture, bool markDirty);
void GrTextureSetOpLimit(bool isEnabled);         // up to 60 changes per frame

// Sheets: textures that contain many small images.
HGrTextureSheet GrTextureSheetCreate(const ImgSize& size);
HGrTexture GrTextureSheetAlloc(HGrTextureSheet sheet, const ImgSize& size, GrRectU& rect);    // null: no space
bool GrTextureSheetCanFit(HGrTextureSheet sheet, const ImgSize& size);
HGrTexture GrTextureSheetGetTexture(HGrTextureSheet sheet);
bool GrTextureSheetIsFull(HGrTextureSheet sheet);
