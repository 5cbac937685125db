#pragma once
#include "Engine/Frame/Frame.h"

// The content of a frame: models on ten layers. A frame's procedures may add models only while they handle
// FRAME_MSG_DRAW_PART or FRAME_MSG_CONTENT_BUILT. Layers 4 to 8 are clipped to the frame's own visible area, the others
// to its parent's.

constexpr u32 FrameLayers = 10;
constexpr u32 FrameTextLayer = 6;
constexpr u32 FrameCaretLayer = 7;          // blinks, and is visible only in the frame with the focus

void FrameInvalidate(HFrame frame);                         // rebuild all content before the next draw
void FrameInvalidateLayers(HFrame frame, u32 mask);         // bit n: layer n

// If `model` isn't null, it receives a new handle to the added model, which the caller closes.
void FrameAddModels(HFrame frame, u32 count, const HGrModel* models, u32 layer);
void FrameAddImageQuad(HFrame frame, const FrameRect& rect, HGrMaterial material, FrameSize textureExtent,
                       Vec2 textureOrigin, u32 layer, HGrModel* model = nullptr);
void FrameAddImageListQuad(HFrame frame, const FrameRect& rect, THandle<class CFrameImageList>* list, u32 cell,
                           u32 layer, HGrModel* model = nullptr);
constexpr u32 FrameOutlineSolid = 0xFFFFFFFF, FrameOutlineDashed = 0x0F0F0F0F;
void FrameAddOutline(HFrame frame, const FrameRect& rect, GrColor color, u32 pattern, u32 layer,
                     HGrModel* model = nullptr);
// The texture's dimensions must be powers of two, and it must be at least as wide as it is high. Texel positions start
// at the top-left corner.
void FrameAddTextureQuad(HFrame frame, const FrameRect& rect, const char16_t* textureName, const ImgSize& textureSize,
                         Vec2 texelOrigin, FrameSize texelExtent, u32 stageOp, u32 textureFlags, u32 layer,
                         HGrModel* model = nullptr);
void FrameAddNineSlice(HFrame frame, const FrameRect& rect, const char16_t* textureName, const ImgSize& textureSize,
                       u32 stageOp, u32 textureFlags, u32 layer, HGrModel* model = nullptr);
void FrameAddNineSliceEx(HFrame frame, const FrameRect& rect, const FrameRect& borders, const char16_t* textureName,
                         const ImgSize& textureSize, u32 stageOp, u32 textureFlags, u32 layer,
                         HGrModel* model = nullptr);
void FrameFreeTextureCache();
// Rotates the content by 90 degrees, so that its left end is at the bottom and its lower edge at the right. Takes
// effect when the content is rebuilt.
void FrameRotateContent(HFrame frame, bool rotate);

void FrameDrawPart(HFrame frame, s32 part, s32 state, const FrameRect& rect, s32 layer, s32 flag);
struct FrameDrawMsg {
    const char16_t* text;
    s32 length;                             // -1: until the terminator
    FrameRect rect;
    FrameArg words[3];
    void* data;
    FrameArg extra;
};
intptr_t FrameSendDrawMessage(HFrame frame, u32 message, const char16_t* text, s32 length, const FrameRect& rect,
                              FrameArg word0, FrameArg word1, FrameArg word2, void* data, FrameArg extra);

// Opacity, from 0 to 1. It is multiplied by that of each ancestor up to the top-level window.
void FrameSetAlpha(HFrame frame, f32 alpha);
f32  FrameGetAlpha(HFrame frame);
// FRAME_FADE_DESTROY and FRAME_FADE_FOCUS take effect at the end of the fade. Without FRAME_FADE_FROM_START, a fade
// continues from the current opacity.
enum : u32 { FRAME_FADE_DESTROY = 0x1, FRAME_FADE_FOCUS = 0x2, FRAME_FADE_FROM_START = 0x4 };
void FrameAnimateAlpha(HFrame frame, u32 flags, f32 start, f32 end, f32 seconds);
void FrameEndAnimations();                                  // completes all fades immediately
void FrameSetCustomAlpha(HFrame frame, bool isCustom);      // it gets FRAME_MSG_ALPHA and applies its opacity itself
f32  FrameApplyAlpha(HFrame frame);                         // to all models of such a frame; returns the opacity

// Hides or shows the interface. Calls are counted: it is visible again after as many calls with true as with false.
// Frames that don't hide with it, such as the world, stay visible.
void FrameShowUi(bool show);
bool FrameIsUiShown();
void FrameSetHideWithUi(HFrame frame, bool hide);
void FrameSetCacheNotify(HFrame frame, bool notify);        // whether the frame gets FRAME_MSG_SELF_DRAW
