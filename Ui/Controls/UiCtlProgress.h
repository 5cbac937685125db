#pragma once
#include "Engine/Controls/CtlProgress.h"

// The bars of the game: CtlProgressProc with a look. Their fill changes softly from one style to the next.

// Health, energy, experience, ranks
intptr_t UiCtlProgressStyleProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 {                                      // style
    UI_BAR_CAPTION_ALWAYS = 0x2000,               // even where the bar is too low for it
    UI_BAR_OPEN = 0x4000,                         // without an edge at its ends
    UI_BAR_FAINT = 0x8000,
};
enum : u32 {
    UI_BAR_SET_LIT_0 = 74, UI_BAR_SET_LIT_1 = 77, // a: whether its edge shines, in two ways
    UI_BAR_SET_SECOND = 75,                       // a: u32, another value that is shown with the first; -1: none
    UI_BAR_SET_MARKS = 76,                        // a: s32 arrows: how fast it grows, or falls below 0
    UI_BAR_SET_STYLE = 78,                        // a: 0 to 9
    UI_BAR_SET_TEAM = 79,                         // a: 0 to 7 tints style 5, 8 nothing
};
enum UiBarStyle : u32 { UI_BAR_EXPERIENCE = 4, UI_BAR_TEAM = 5, UI_BAR_RANK = 6, UI_BAR_NO_STYLE = 9 };

// Skills that are being used, loading
intptr_t UiCtlProgressSpriteProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 {
    UI_WIDE_BAR_PULSE_0 = 74, UI_WIDE_BAR_PULSE_1 = 75,           // it shines for a moment, in two ways
    UI_WIDE_BAR_SET_STYLE = 76,                   // a: 0 to 3, 4: none
};

// A mission's counters, in any colour
intptr_t UiCtlProgressDualProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 {
    UI_DUAL_BAR_SET_BORDER = 74, UI_DUAL_BAR_SET_FILL = 75,       // a: GrColor
    UI_DUAL_BAR_SET_MARKS = 76,                   // a: s32 arrows
};
enum : u32 { UI_FILE_DUAL_BAR_TINTED = 198581, UI_FILE_DUAL_BAR_OVERLAY, UI_FILE_DUAL_BAR_BORDER };      // 16 x 16

// How long an effect lasts: three pixels high
intptr_t UiCtlProgressThinProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 {
    UI_THIN_BAR_FLASH = 74,
    UI_THIN_BAR_SET_COLOR = 75,                   // a: GrColor
};
