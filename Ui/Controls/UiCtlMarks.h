#pragma once
#include "Engine/Frame/Frame.h"

// A dot before an entry of a list, or between two; dim at first.
intptr_t UiCtlBulletProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 UI_BULLET_SET_DONE = 68;            // a: 0, which lights it, or 1

// A light that runs around the frame's edge.
intptr_t UiCtlAnimSelectionProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 { UI_ANIM_SELECTION_FINE = 0x400 };    // style: thinner and slower

enum : u32 {
    UI_FILE_BULLETS = 108147,                     // 32 x 16: two of 13 x 13, done and open
    UI_FILE_ANIM_SELECTION = 164397,              // once around from left to right; the upper half runs
};
