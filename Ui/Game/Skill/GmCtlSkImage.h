#pragma once
#include "Engine/Frame/Frame.h"

// The icon of a skill, with overlays that the parent window sets. The parent also handles dragging and tooltips.
intptr_t GmCtlSkImageProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {                                        // style
    SK_IMAGE_TYPE_BORDER = 0x400,                   // border and time bar depend on the skill's type
    SK_IMAGE_LIVE = 0x800,                          // shows the weapon or target that the agent still needs
};
struct SkImageModel {
    HGrModel  model;                                // the caller has to close it
    FrameRect rect;                                 // the area that the model covers
};
struct SkAdrenaline { u32 current, required; };
struct SkTime { f32 remaining, total; };            // seconds; may be infinite
enum : u32 {
    SK_IMAGE_CELEBRATE = 64,                        // sparkles for three seconds
    SK_IMAGE_GET_MODEL = 65,                        // b: SkImageModel, a copy of the icon
    SK_IMAGE_SET_OWNER = 66,                        // a: agent that has the skill
    SK_IMAGE_SET_ADRENALINE = 67,                   // a: SkAdrenaline or null
    SK_IMAGE_SET_ADRENALINE_TIME = 68,              // a: f32, seconds until the adrenaline is lost
    SK_IMAGE_SET_SUPPRESSED = 69,                   // a: bool, as for all messages without a comment
    SK_IMAGE_SET_DIM = 70,
    SK_IMAGE_SET_DURATION = 71,                     // a: SkTime or null
    SK_IMAGE_SET_UNAVAILABLE = 72,
    SK_IMAGE_SET_REPLACED = 73,
    SK_IMAGE_SET_KEY = 74,                          // a: key index, EvtKeyCount: none
    SK_IMAGE_SET_HOVER = 75,
    SK_IMAGE_SET_PENDING = 76,                      // the player has ordered it, but it hasn't started yet
    SK_IMAGE_SET_ACTIVE = 77,
    SK_IMAGE_SET_RECHARGE = 78,                     // a: SkTime or null
    SK_IMAGE_SET_SELECTED = 79,
    SK_IMAGE_SET_USABLE = 80,                       // glows unless another overlay shows why it can't be used
    SK_IMAGE_SET_SKILL = 81,                        // a: skill, 0: none
};

// Creates a rectangle with a part of a texture. `origin` and `extent` are texture coordinates.
HGrModel SkImageMakeQuadModel(const FrameRect& rect, HGrMaterial material, Vec2 origin, FrameSize extent);

// Starts to drag a skill, and returns its image at the mouse pointer. `source` has to call FrameDetachFromCursor when
// the drag ends.
struct GmSkillDrag;
constexpr u32 SKILL_FROM_LIST = 8;                  // slot of a dragged skill that isn't from a skill bar
HFrame SkImageBeginDrag(HFrame source, const GmSkillDrag& drag, FrameSize size);
