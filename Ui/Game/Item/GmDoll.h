#pragma once
#include "Engine/Frame/Frame.h"

// Shows a character in a small scene, which the player can rotate. Use it as a frame's procedure, or add it to a frame
// that has FRAME_STYLE_VIEW. The doll creates its own character, or shows a composite of another
// window, which it gets with DOLL_SET_COMPOSITE.
intptr_t GmDollProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {                                        // style
    DOLL_GLOW = 0x400,                              // a coloured disc behind the character
    DOLL_HALF_RESOLUTION = 0x800,                        // half the texture resolution
    DOLL_SAME_HEIGHT = 0x1000,                      // all characters are scaled to the same height
    DOLL_GLOW_APART = 0x2000,                       // has no effect: the disc is always drawn separately
    DOLL_SECOND_SKELETON = 0x4000,                  // the character has the second skeleton
    DOLL_FROZEN = 0x8000,                           // ignores DOLL_SET_SLOT
};
enum DollPreset : u32 {                             // what the camera shows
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
struct DollGlow { GrColor color; bool isImmediate = false; };
struct DollSlot { u32 item, slot, dye = 0; };
struct DollMouse { bool canRotate, showsCursor; u32 zoomPreset; };
struct DollDisplayChange { u32 clear, set; };
struct DollFocus { u32 preset; bool isImmediate; };
struct DollPiece { u32 composite, dyeMaterial, color; };
enum : u32 {
    DOLL_PAUSE = 64,                                // a: f32, seconds for which the character doesn't move
    DOLL_SET_APPEARANCE = 65,                       // a: packed appearance
    DOLL_SET_GLOW = 66,                             // a: DollGlow
    DOLL_HIDE_PARTS = 67,                           // a: mask of hidden parts; all ones: draws nothing
    DOLL_SET_COMPOSITE = 68,                        // a: the HComposite itself; null: a new character
    DOLL_SET_COMPOSITE_NARROW = 69,                 // the same, with a narrow field of view
    DOLL_SET_SLOT = 70,                             // a: DollSlot
    DOLL_SET_MOUSE = 71,                            // a: DollMouse
    DOLL_SET_ALPHA = 72,                            // a: f32
    DOLL_SET_CAPE = 73,                             // a: CompositeEmblemDesign, or null
    DOLL_SET_CAPE_COLOR = 74,                       // a: the colour itself
    DOLL_SET_DISPLAY = 75,                          // a: DollDisplayChange
    DOLL_FOCUS = 76,                                // a: DollFocus
    DOLL_SET_PIECE = 77,                            // a: DollPiece
};
enum : u32 {
    DOLL_NOTIFY_MOUSE_DOWN = 6,                     // a: FrameMouseMsg
    DOLL_NOTIFY_MOUSE_OVER = 7,                     // a: 1 or 0
};
