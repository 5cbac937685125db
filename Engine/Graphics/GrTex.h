#pragma once
#include "Engine/Graphics/GrTypes.h"

// Textures. Those made from files are shared by name and appear when they are read; until then, and when the file
// is missing, a transparent picture stands in.

HGrTexture GrTextureCreate(const u8* const* levels, ImgFormat format, const ImgSize& size, u32 levelCount, u32 flags);
HGrTexture GrTextureCreateEmpty(ImgFormat format, const ImgSize& size, u32 levelCount, u32 flags);
HGrTexture GrTextureCreateFromFile(const char16_t* name, u32 flags);
HGrTexture GrTextureCreateSolid(GrColor color, u32 flags);
HGrTexture GrTextureCreateSolidDefault(GrColor color);
HGrTexture GrTextureCreateRenderTarget(const ImgSize& size, u32 alpha);
HGrTexture GrTextureCreateRenderTargetFmt(const ImgSize& size, ImgFormat format, u32 highPriority);
void GrTextureResizeRenderTarget(HGrTexture texture, const ImgSize& size, ImgFormat format);
HGrTexture GrTextureDuplicateHandle(HGrTexture texture);
bool GrTextureIsReady(HGrTexture texture);        // its file has been read, and nothing is left to change
u32  GrTextureSampleAlpha(HGrTexture texture, const Vec2& uv, u32 level);

HGrTextureCube GrTextureCubeCreate(const u8* const* const* faces, ImgFormat format, const ImgSize& size,
                                   u32 levelCount, u32 flags);
HGrTextureCube GrTextureCubeCreateFromFile(const char16_t* name, u32 flags);
HGrTextureCube GrTextureCubeCreateSolid(GrColor color, u32 flags);

// Changes wait until the pictures they need are loaded, and run in the order they were asked for.
void GrTextureAdjust(HGrTexture texture, f32 brightness, f32 contrast, f32 hue, f32 saturation, f32 value);
void GrTextureBlt(HGrTexture target, const GrPointU& point, HGrTexture source, const GrRectU& rect, u32 sourceLevel,
                  u32 flags);
void GrTextureBltFull(HGrTexture target, const GrPointU& point, HGrTexture source, u32 flags);
void GrTextureUnpack(HGrTexture texture, u32 variant);
void GrTextureRemoveLevel(HGrTexture texture, bool mark);
void GrTextureSetOpLimit(bool on);                // at most 60 changes a frame

// Sheets: many small pictures on one texture.
HGrTextureSheet GrTextureSheetCreate(const ImgSize& size);
HGrTexture GrTextureSheetAlloc(HGrTextureSheet sheet, const ImgSize& size, GrRectU& rect);    // null: no room
bool GrTextureSheetCanFit(HGrTextureSheet sheet, const ImgSize& size);
HGrTexture GrTextureSheetGetTexture(HGrTextureSheet sheet);
bool GrTextureSheetIsFull(HGrTextureSheet sheet);
