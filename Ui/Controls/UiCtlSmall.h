#pragma once
#include "Engine/Frame/Frame.h"

// An edit box that returns the keyboard focus to the game on Enter, Escape and Tab.
intptr_t UiCtlEditReleaseFocusProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 {                                        // flags of the procedure
    UI_EDIT_KEEP_ON_ENTER = 0x1, UI_EDIT_KEEP_ON_ESCAPE = 0x2, UI_EDIT_KEEP_ON_TAB = 0x4,
};

// For frames that are slightly transparent unless the pointer is over them.
intptr_t UiHoverFadeProc(const FrameMsg& msg, FrameArg a, FrameArg b);
