#pragma once
#include "Engine/Controls/CtlMsg.h"

// A progress bar that fills from left to right. If the frame is higher than it is wide, the bar is drawn horizontally
// and then rotated, with its left end at the bottom.
intptr_t CtlProgressProc(const FrameMsg& msg, FrameArg a, FrameArg b);

struct CtlProgressDraw {
    u32             layers;
    FrameRect       rect;                       // the bar, before the rotation
    FrameRect       frame;
    bool            isUpright;
    u32             value, maximum;
    const char16_t* caption;                    // null: none
};
enum : u32 {
    CTL_PROGRESS_GET_VALUE = 64, CTL_PROGRESS_GET_MAXIMUM = 65,             // return the value
    CTL_PROGRESS_SET_VALUE = 66,                // a: u32
    CTL_PROGRESS_SET_SPEED = 67,                // a: f32, change per second; 0 stops it
    CTL_PROGRESS_SET_MAXIMUM = 68,              // a: u32
    CTL_PROGRESS_SET_PERCENT = 69,              // a: u32
    CTL_PROGRESS_SET_CAPTION = 70,              // a: encoded string or null
    CTL_PROGRESS_SET_FONT = 71,                 // a: text style of the caption
    CTL_PROGRESS_DRAW = 72,                     // a: CtlProgressDraw; draws the bar
    CTL_PROGRESS_CHANGED = 73,                  // sent after changes; a: the bits below
};
enum : u32 { CTL_PROGRESS_VALUE = 1, CTL_PROGRESS_MAXIMUM = 2, CTL_PROGRESS_CAPTION = 4 };
enum : u32 { CTL_PROGRESS_NOTIFY_END = 6 };     // with CTL_PROGRESS_SET_SPEED, the value has reached 0 or the maximum
