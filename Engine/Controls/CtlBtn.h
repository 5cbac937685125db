#pragma once
#include "Engine/Controls/CtlMsg.h"

// Push buttons, check boxes and radio buttons. Takes the label as an encoded string (Text.h), or null. A double click
// counts as one click on a push button (FrameSetDoubleClicks), but as two on the others.
intptr_t CtlBtnProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {                                    // style
    CTL_BTN_CANCEL = 0x800,                     // Escape clicks it, see CtlDef.h
    CTL_BTN_DEFAULT = 0x1000,                   // Enter clicks it
    CTL_BTN_CHECK = 0x2000,
    CTL_BTN_NO_LABEL = 0x4000,
    CTL_BTN_BACKGROUND = 0x8000,                // the skin draws the background and sets the insets
    CTL_BTN_RADIO = 0x10000,                    // only one of those with the same parent is checked
    CTL_BTN_CHECKED = 0x20000,
    CTL_BTN_ALSO_DEFAULT = 0x100000,
};
enum : u32 {
    CTL_BTN_CLICK = 64,                         // acts as if the player clicked the button, unless it is disabled
    CTL_BTN_SET_CHECKED = 65,                   // a: 0 or 1; sends no notification
    CTL_BTN_IS_CHECKED = 66,                    // returns whether it is checked
    CTL_BTN_IS_HIGHLIGHTED = 67,                // returns whether it is pressed, or in the bright phase of flashing
    CTL_BTN_SET_TEXT = 70,                      // a: encoded label
    CTL_BTN_FLASH = 71,                         // a: f32, seconds of each phase; null or 0 stops it
    CTL_BTN_LABEL = 73,                         // draws the label
    CTL_BTN_QUERY_MARK = 74,                    // a: CtlBtnMark
};
struct CtlBtnMark { f32 width, height, gap; };  // size of the check mark next to the label
enum : s32 { CTL_BTN_PART_MARK = 1 };
enum : u32 {
    CTL_BTN_NOTIFY_CLICK = 6,                   // after the other two
    CTL_BTN_NOTIFY_CHECKED = 7, CTL_BTN_NOTIFY_UNCHECKED = 8,
};

inline void CtlBtnSetText(HFrame button, const char16_t* encoded) {
    FrameSendMessage(button, CTL_BTN_SET_TEXT, encoded);
}

// Text that can be clicked. Takes an encoded string. It has the same alignment styles as CtlTextProc.
intptr_t CtlTextBtnProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {
    CTL_TEXT_BTN_GET_TEXT = 66,                 // a: TArray<char16_t>, receives the displayed text
    CTL_TEXT_BTN_SET_COLOR = 69,                // a: address of a GrColor
    CTL_TEXT_BTN_SET_EFFECTS = 70,              // a: font effects
    CTL_TEXT_BTN_SET_HOVER_COLOR = 71,          // a: address of a GrColor, for the text under the mouse
    CTL_TEXT_BTN_SET_TEXT = 73,                 // a: encoded string
};
enum : u32 { CTL_TEXT_BTN_NOTIFY_CLICK = 6, CTL_TEXT_BTN_NOTIFY_DECODED = 8 };

inline void CtlTextBtnSetText(HFrame button, const char16_t* encoded) {
    FrameSendMessage(button, CTL_TEXT_BTN_SET_TEXT, encoded);
}
