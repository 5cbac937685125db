#pragma once
#include "Engine/Controls/CtlMsg.h"
#include "Engine/Model/MdlDraw.h"

// Shows an animated model with one light. The frame must have FRAME_STYLE_VIEW.
intptr_t Ctl3dModelProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct Ctl3dModelLight {
    Vec3    direction;
    GrColor color;
    f32     intensity;
    GrColor ambientColor;
    f32     ambientIntensity;
};
struct Ctl3dModelAnimation { u32 flags, id; };
enum : u32 {
    CTL_3D_MODEL_SET_CAMERA = 64,               // a: Vec3, its position; it looks at the origin
    CTL_3D_MODEL_SET_LIGHT = 65,                // a: Ctl3dModelLight
    CTL_3D_MODEL_LOAD = 67,                     // a: file id, 0: none
    CTL_3D_MODEL_PLAY = 68,                     // a: Ctl3dModelAnimation
};

struct Ctl3dModelCamera {                       // looks at the origin
    Vec3 position;
    f32  fieldOfView, farDistance;
};
// Draws a model as Ctl3dModelProc does, for frames that manage their own model and lights. Call it in response to
// FRAME_MSG_SELF_DRAW. The model is drawn over the existing image.
void Ctl3dModelDraw(HFrame frame, HModel model, HGrLightZone lights, const Ctl3dModelCamera& camera, f32 seconds);
