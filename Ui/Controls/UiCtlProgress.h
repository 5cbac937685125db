#pragma once
#include "Engine/Controls/CtlProgress.h"

// The progress bars of the game: CtlProgressProc with a skin. Changes of style are animated.

// Health, energy, experience, ranks
intptr_t UiCtlProgressStyleProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 {                                      // style
    UI_BAR_CAPTION_ALWAYS = 0x2000,               // even if the bar isn't tall enough for it
    UI_BAR_OPEN = 0x4000,                         // without a border at its ends
    UI_BAR_FAINT = 0x8000,
};
enum : u32 {
    UI_BAR_SET_HOVERED = 74, UI_BAR_SET_SELECTED = 77, // a: whether its border glows, in two ways
    UI_BAR_SET_SECOND = 75,                            // a: u32, a second value to display; -1: none
    UI_BAR_SET_ARROWS = 76,                            // a: s32 arrows for how fast the value grows (below 0: falls)
    UI_BAR_SET_STYLE = 78,                             // a: 0 to 9
    UI_BAR_SET_TEAM = 79,                              // a: 0 to 7 tints style 5, 8 removes the tint
};
enum UiBarStyle : u32 { UI_BAR_EXPERIENCE = 4, UI_BAR_TEAM = 5, UI_BAR_RANK = 6, UI_BAR_NO_STYLE = 9 };

// Skills in use, loading
intptr_t UiCtlProgressSpriteProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 {
    UI_WIDE_BAR_PULSE_FAILURE = 74, UI_WIDE_BAR_PULSE_SUCCESS = 75,    // glows for a moment, in two ways
    UI_WIDE_BAR_SET_STYLE = 76,                               // a: 0 to 3, 4: none
};

// Counters of a mission, in any colour
intptr_t UiCtlProgressDualProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 {
    UI_DUAL_BAR_SET_BORDER = 74, UI_DUAL_BAR_SET_FILL = 75,       // a: address of a GrColor
    UI_DUAL_BAR_SET_MARKS = 76,                   // a: s32, number of arrows
};
enum : u32 { UI_FILE_DUAL_BAR_TINTED = 198581, UI_FILE_DUAL_BAR_OVERLAY, UI_FILE_DUAL_BAR_BORDER };      // 16 x 16

// The remaining time of an effect: three pixels high
intptr_t UiCtlProgressThinProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 {
    UI_THIN_BAR_FLASH = 74,
    UI_THIN_BAR_SET_COLOR = 75,                   // a: the colour itself
};
