#pragma once
#include "Engine/Frame/Frame.h"

// The controls of the user interface: the engine's controls with their skins.

intptr_t UiCtlBtnProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum UiButtonFlags : u32 {                        // flags of UiCtlBtnProc
    UI_BUTTON_SLIM = 0x1, UI_BUTTON_WIDE_100 = 0x2, UI_BUTTON_WIDE_120 = 0x4,
    UI_BUTTON_ROUND_MARK = 0x8,                   // a check button that looks like a radio button
};
intptr_t UiExpandButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t UiCtlBtnExpandProc(const FrameMsg& msg, FrameArg a, FrameArg b);     // an arrow that expands a section
intptr_t UiSmallImageButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t UiSkinButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b);
// The button in the window's corner that closes the program. With one of these styles, it minimises or restores the
// window instead.
intptr_t UiCaptionButtonProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 { UI_CAPTION_MINIMISE = 0x200000, UI_CAPTION_RESTORE = 0x400000 };

intptr_t UiEditBoxClass(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t UiCtlEditBoxProc(const FrameMsg& msg, FrameArg a, FrameArg b);       // only the skin, for any edit control
intptr_t UiScrollProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t UiSliderProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t UiViewProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t UiDropListProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t UiListEntryProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t UiSelectableTextProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t UiPageTabProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t UiTitleTextProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t UiDlgFrameProc(const FrameMsg& msg, FrameArg a, FrameArg b);         // message boxes
