#pragma once
#include "Engine/Frame/Frame.h"

// Text controls with a special look or behaviour. The first three are based on CtlTextProc, and have the same styles,
// messages and create parameter.

intptr_t UiCtlSmallTextProc(const FrameMsg& msg, FrameArg a, FrameArg b);
// With CTL_TEXT_MIDDLE, it has a margin of half a line above and below.
intptr_t UiCtlHeadingProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// Fades while the pointer is over a sibling that the text covers.
intptr_t UiCtlTextShyProc(const FrameMsg& msg, FrameArg a, FrameArg b);
constexpr u32 UI_TEXT_SHY_WATCH = 72;             // a: the sibling's child id

// A name with its value on the right.
intptr_t UiCtlStatProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t UiCtlStatValueProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 {
    UI_STAT_SET_NAME = 64, UI_STAT_SET_VALUE = 65,        // a: encoded string
    UI_STAT_SET_NUMBER = 66,                              // a: s32
};

// An edit box with a label. It accepts the messages of an edit box, 64 to 75, and sends the same notifications. Create
// parameter: UiLabeled.
intptr_t UiCtlLabeledProc(const FrameMsg& msg, FrameArg a, FrameArg b);
struct UiLabeled {
    u32 editStyle;
    const char16_t* label;                        // encoded string
};
enum : u32 {
    UI_LABELED_GET_LABEL_SIZE = 76,               // a: FrameSize
    UI_LABELED_SET_LABEL_COLOR = 77,              // a: address of a GrColor
};
FrameSize UiCtlLabeledGetLabelSize(HFrame labeled);
