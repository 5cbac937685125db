#pragma once
#include "Engine/Frame/FrEvent.h"

// The skins of windows: procedures that are added to a window's own procedure.

enum UiDialogStyle : u32 {                        // flags of UiCtlDlgProc
    UI_DIALOG_CLOSABLE = 0x1,
    UI_DIALOG_NO_ESCAPE = 0x2,
    UI_DIALOG_SILENT = 0x4,                       // moving it doesn't send UI_MSG_WINDOW_MOVED
    UI_DIALOG_SIZE_X = 0x8,                       // can be resized by dragging its corner
    UI_DIALOG_SIZE_Y = 0x10,
    UI_DIALOG_SLIM = 0x20,
    UI_DIALOG_TITLE = 0x40,
    UI_DIALOG_TRANSLUCENT = 0x80,
};
intptr_t UiCtlDlgProc(const FrameMsg& msg, FrameArg a, FrameArg b);

constexpr u32 UI_TIP_CLOSABLE = 0x1;
intptr_t UiCtlTipProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// Sets a dialog's highlight or the background colour of a tooltip. a: the value
constexpr u32 UI_MSG_SET_BACKGROUND = 0x7FFFFFFF;
constexpr FrameEvent<HFrame> UI_MSG_WINDOW_MOVED = 0x10000083;

// Windows and panels, with a border that depends on the procedure's flags.
enum UiWindowFrameStyle : u32 {
    UI_FRAME_OVERLAY = 0x1,                       // covers all other content of the window
    UI_FRAME_DETAILS = 0x2,                       // around the details of a skill or an item
    UI_FRAME_PANEL = 0x4,                         // around lists and panels
    UI_FRAME_PLAIN = 0x8,
    UI_FRAME_4 = 0x10,                            // unused
};
intptr_t UiWindowFrameProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t UiCtlHintProc(const FrameMsg& msg, FrameArg a, FrameArg b);          // like a tooltip, in three types
