#pragma once
#include "Engine/Frame/Frame.h"

// Image lists: numbered cells of the same size in a few textures. With a second state, each cell has a second image,
// which the cell's material draws over the first.

using HFrameImageList = THandle<class CFrameImageList>*;

HFrameImageList FrameImageListCreate(ImgFormat format, u32 stageOp, u32 textureFlags, const ImgSize& cellSize);
HFrameImageList FrameImageListCreateFromTexture(ImgFormat format, u32 stageOp, u32 textureFlags,
                                                const ImgSize& cellSize, const ImgSize& textureSize,
                                                const char16_t* textureName, u32 cellsInUse);
void FrameImageListPushState(HFrameImageList list, ImgFormat format, u32 stageOp, u32 textureFlags);
void FrameImageListSetParams(HFrameImageList list, u32 materialFlags, u32 sortOrder);
FrameSize FrameImageListGetCellSize(HFrameImageList list);
u32  FrameImageListAllocCell(HFrameImageList list);
void FrameImageListFreeCell(HFrameImageList list, u32 cell);

enum : u32 { FRAME_IMAGE_BLEND = 0x1, FRAME_IMAGE_STATE_1 = 0x2 };
void FrameImageListBlit(HFrameImageList list, u32 cell, HGrTexture image, const GrPointU& source, u32 mode,
                        u32 flags);
void FrameImageListBlitAt(HFrameImageList list, u32 cell, const GrPointU& offset, HGrTexture image,
                          const GrRectU& source, u32 mode, u32 flags);
void FrameImageListCopyCell(HFrameImageList list, u32 cell, HFrameImageList source, u32 sourceCell, u32 flags);

// The caller closes the returned handles. `extent` and `origin` are the cell's texture coordinates.
HGrMaterial FrameImageListGetCell(HFrameImageList list, u32 cell, FrameSize& extent, Vec2& origin);
HGrTexture FrameImageListMakeCellTexture(HFrameImageList list, u32 cell, FrameSize& extent, Vec2& origin);
