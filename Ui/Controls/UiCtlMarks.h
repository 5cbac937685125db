#pragma once
#include "Engine/Frame/Frame.h"

// A bullet in front of a list entry, or between two entries. It is dim at first.
intptr_t UiCtlBulletProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 UI_BULLET_SET_DONE = 68;            // a: 1 if the entry is done (dim), 0 if it is open (bright)

// A light that moves around the frame's border.
intptr_t UiCtlAnimSelectionProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 { UI_ANIM_SELECTION_FINE = 0x400 };    // style: thinner and slower

enum : u32 {
    UI_FILE_BULLETS = 108147,                     // 32 x 16: two of 13 x 13, done and open
    UI_FILE_ANIM_SELECTION = 164397,              // one round from left to right; the upper half is animated
};
