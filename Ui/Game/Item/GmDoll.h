#pragma once
#include "Engine/Frame/Frame.h"

// One character in a small scene of its own, which the player can turn. It is a frame's own procedure, or is added to a
// frame that has FRAME_STYLE_VIEW. It makes its own figure, or shows a composite that it is lent.
intptr_t GmDollProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {                                        // style
    DOLL_GLOW = 0x400,                              // a coloured disc behind it
    DOLL_MODEL_FLAG = 0x800,                        // for CompositePlayerCreate
    DOLL_SAME_HEIGHT = 0x1000,                      // every figure is scaled to one height
    DOLL_GLOW_APART = 0x2000,                       // the disc is drawn by itself
    DOLL_SECOND_KIND = 0x4000,                      // of composite
    DOLL_FROZEN = 0x8000,                           // takes no equipment
};
enum DollPreset : u32 {  // where the camera looks
    DOLL_VIEW_BUST,
    DOLL_VIEW_BUST_FRONT,
    DOLL_VIEW_UPPER_BODY,
    DOLL_VIEW_PORTRAIT,
    DOLL_VIEW_FACE,
    DOLL_VIEW_FROM_ABOVE,
    DOLL_VIEW_BODY,
    DOLL_VIEW_MAIN_HAND,
    DOLL_VIEW_OFF_HAND,
    DOLL_VIEW_CHEST,
    DOLL_VIEW_LEGS,
    DOLL_VIEW_HEAD,
    DOLL_VIEW_BOOTS,
    DOLL_VIEW_GLOVES,
    DOLL_VIEW_NONE,
};
enum DollDisplay : u32 { DOLL_NO_CAPE = 0x1, DOLL_NO_HEAD = 0x2, DOLL_NO_COSTUME = 0x4, DOLL_NO_COSTUME_HEAD = 0x8 };
struct DollGlow { GrColor color; bool atOnce = false; };
struct DollSlot { u32 item, slot, dye = 0; };
struct DollMouse { bool turns, showsCursor; u32 zoomPreset; };
struct DollDisplayChange { u32 clear, set; };
struct DollFocus { u32 preset; bool atOnce; };
struct DollPiece { u32 composite, flags, color; };
enum : u32 {
    DOLL_PAUSE = 64,                                // a: f32, seconds
    DOLL_SET_APPEARANCE = 65,                       // a: the word
    DOLL_SET_GLOW = 66,                             // a: DollGlow
    DOLL_HIDE_PARTS = 67,                           // a: mask; all ones: nothing is drawn
    DOLL_SET_COMPOSITE = 68,                        // a: the composite's handle itself; null: its own, anew
    DOLL_SET_COMPOSITE_NARROW = 69,                 // DOLL_SET_COMPOSITE, seen through a narrow angle
    DOLL_SET_SLOT = 70,                             // a: DollSlot
    DOLL_SET_MOUSE = 71,                            // a: DollMouse
    DOLL_SET_ALPHA = 72,                            // a: f32
    DOLL_SET_CAPE = 73,                             // a: its seven words, or null
    DOLL_SET_CAPE_COLOR = 74,                       // a: the number
    DOLL_SET_DISPLAY = 75,                          // a: DollDisplayChange
    DOLL_FOCUS = 76,                                // a: DollFocus
    DOLL_SET_PIECE = 77,                            // a: DollPiece
};
enum : u32 {
    DOLL_NOTIFY_MOUSE_DOWN = 6,                     // a: FrameMouseMsg
    DOLL_NOTIFY_MOUSE_OVER = 7,                     // a: 1 or 0
};
