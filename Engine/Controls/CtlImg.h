#pragma once
#include "Engine/Controls/CtlMsg.h"
#include "Engine/Frame/FrImgList.h"

// One picture. Create parameter: a CtlImage, or none. The mouse goes through it.
intptr_t CtlImgProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct CtlImage {
    HGrMaterial material = nullptr;             // the control takes a handle of its own; null: no picture
    FrameSize   extent = {1, 1};                // texture coordinates, as FrameImageListGetCell gives them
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
    CTL_IMG_SET_TRANSFORMS = 67,                // a: CtlImageTransforms, of the texture; none: as it is
};

// One cell of an image list. Create parameter: a CtlImageCell, or none.
intptr_t CtlImageListProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct CtlImageCell {
    HFrameImageList list = nullptr;             // the control takes a handle of its own
    u32             cell = ~0u;                 // -1: nothing
};
enum : u32 {
    CTL_IMAGE_LIST_GET = 64,                    // b: CtlImageCell; the list stays the control's
    CTL_IMAGE_LIST_SET_CELL = 66,               // a: cell
    CTL_IMAGE_LIST_SET = 67,                    // a: CtlImageCell
};
