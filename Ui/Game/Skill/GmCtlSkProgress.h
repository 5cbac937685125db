#pragma once
#include "Engine/Frame/Frame.h"

// A skill that is being used: its icon, and a bar with its name that fills until the skill takes effect.
intptr_t GmCtlSkProgressProc(const FrameMsg& msg, FrameArg a, FrameArg b);

constexpr u32 SK_PROGRESS_NO_ICON = 0x400;          // style
enum : u32 {
    SK_PROGRESS_SUCCEED = 64,
    SK_PROGRESS_INSTANT = 65,                       // SK_PROGRESS_SUCCEED with a full bar
    SK_PROGRESS_INTERRUPT = 66,
    SK_PROGRESS_GET_SKILL = 67,                     // returns the skill
    SK_PROGRESS_SET_SKILL = 68,                     // a: skill
    SK_PROGRESS_START = 69,                         // a: f32, seconds until the bar is full
    SK_PROGRESS_HIDE_NAME = 70,
};
enum : u32 {
    SK_PROGRESS_NOTIFY_FULL = 6,
    SK_PROGRESS_NOTIFY_CLICKED = 7,                 // a: FrameMouseMsg
};
