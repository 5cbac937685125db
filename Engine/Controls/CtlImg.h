#pragma once
#include "Engine/Controls/CtlMsg.h"
#include "Engine/Frame/FrImgList.h"

// Shows an image. Create parameter: a CtlImage, or none. Ignores the mouse.
intptr_t CtlImgProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct CtlImage {
    HGrMaterial material = nullptr;             // the control creates its own handle; null: no image
    FrameSize   extent = {1, 1};                // texture coordinates, as returned by FrameImageListGetCell
    Vec2        origin = {0, 0};
    f32         width = 0, height = 0;
};
struct CtlImageTransform {
    u32 slot;
    f32 rows[3][4];
};
struct CtlImageTransforms {
    u32                      count;
    const CtlImageTransform* transforms;
};
enum : u32 {
    CTL_IMG_SET = 66,                           // a: CtlImage
    CTL_IMG_SET_TRANSFORMS = 67,                // a: CtlImageTransforms, for the texture; empty: none
};

// Shows a cell of an image list. Create parameter: a CtlImageCell, or none.
intptr_t CtlImageListProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct CtlImageCell {
    HFrameImageList list = nullptr;             // the control creates its own handle
    u32             cell = ~0u;                 // -1: no image
};
enum : u32 {
    CTL_IMAGE_LIST_GET = 64,                    // b: CtlImageCell; the control still owns the handle
    CTL_IMAGE_LIST_SET_CELL = 66,               // a: cell
    CTL_IMAGE_LIST_SET = 67,                    // a: CtlImageCell
};
