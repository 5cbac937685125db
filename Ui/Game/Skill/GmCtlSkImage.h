#pragma once
#include "Engine/Frame/Frame.h"

// A skill as a square icon, with whatever its owner lays over it. It starts no drag and has no tooltip.
intptr_t GmCtlSkImageProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {                                        // style
    SK_IMAGE_TYPE_BORDER = 0x400,                   // border and time bar tell the skill's type
    SK_IMAGE_LIVE = 0x800,                          // shows what the owner lacks to use it: the weapon, the target
};
struct SkImageModel {
    HGrModel  model;                                // the caller's to close
    FrameRect rect;                                 // that it covers
};
struct SkAdrenaline { u32 current, required; };
struct SkTime { f32 remaining, total; };            // seconds; may be infinite
enum : u32 {
    SK_IMAGE_CELEBRATE = 64,                        // sparkles for three seconds
    SK_IMAGE_GET_MODEL = 65,                        // b: SkImageModel, a copy of the icon
    SK_IMAGE_SET_OWNER = 66,                        // a: agent
    SK_IMAGE_SET_ADRENALINE = 67,                   // a: SkAdrenaline or null
    SK_IMAGE_SET_ADRENALINE_TIME = 68,              // a: f32, seconds until it is lost
    SK_IMAGE_SET_SUPPRESSED = 69,                   // a: on or off, as in the others without a note
    SK_IMAGE_SET_DIM = 70,
    SK_IMAGE_SET_DURATION = 71,                     // a: SkTime or null
    SK_IMAGE_SET_UNAVAILABLE = 72,
    SK_IMAGE_SET_REPLACED = 73,
    SK_IMAGE_SET_KEY = 74,                          // a: key index, EvtKeyCount: none
    SK_IMAGE_SET_HOVER = 75,
    SK_IMAGE_SET_PENDING = 76,                      // it was ordered
    SK_IMAGE_SET_ACTIVE = 77,
    SK_IMAGE_SET_RECHARGE = 78,                     // a: SkTime or null
    SK_IMAGE_SET_SELECTED = 79,
    SK_IMAGE_SET_USABLE = 80,                       // it shines while nothing else keeps it from being used
    SK_IMAGE_SET_SKILL = 81,                        // a: skill, 0: none
};

HGrModel SkImageMakeQuadModel(const FrameRect& rect, HGrMaterial material, Vec2 origin, FrameSize extent);

// Drags a skill, and returns its image under the pointer. The source calls FrameDetachFromCursor when the drag ends.
struct GmSkillDrag;
constexpr u32 SKILL_FROM_LIST = 8;                  // in place of the slot that it comes from
HFrame SkImageBeginDrag(HFrame source, const GmSkillDrag& drag, FrameSize size);
