#pragma once
#include "Base/rtl/Array.h"
#include "Engine/Controls/CtlMsg.h"

// Static text. Takes an encoded string, or null. Ignores the mouse.
intptr_t CtlTextProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {                                    // style; the default alignment is left and top
    CTL_TEXT_LEFT = 0x800, CTL_TEXT_CENTRE = 0x1000, CTL_TEXT_RIGHT = 0x2000,
    CTL_TEXT_TOP = 0x4000, CTL_TEXT_MIDDLE = 0x8000, CTL_TEXT_BOTTOM = 0x10000,
    CTL_TEXT_SINGLE_LINE = 0x20000,
    CTL_TEXT_MODEL_COLOR = 0x40000,             // enables CTL_TEXT_SET_MODEL_COLOR
};
enum : u32 {
    CTL_TEXT_GET_ALIAS = 64,                    // the same as CTL_TEXT_GET
    CTL_TEXT_GET = 66,                          // a: TArray<char16_t>, receives the displayed text
    CTL_TEXT_SET_MODEL_COLOR = 67,              // a: address of a GrColor, which multiplies the colour of the text
    CTL_TEXT_SET_COLOR = 68,                    // a: address of a GrColor, or null for the style's colour
    CTL_TEXT_SET_EFFECTS = 69,                  // a: font effects
    CTL_TEXT_SET = 70,                          // a: encoded string, or null
    CTL_TEXT_SET_LITERAL = 71,                  // a: plain text
};
enum : u32 { CTL_TEXT_NOTIFY_DECODED = 6 };     // the encoded string is now displayed

inline void CtlTextSetText(HFrame text, const char16_t* encoded) { FrameSendMessage(text, CTL_TEXT_SET, encoded); }
inline void CtlTextSetColor(HFrame text, GrColor color) { FrameSendMessage(text, CTL_TEXT_SET_COLOR, &color); }
inline void CtlTextSetLiteral(HFrame text, const char16_t* string) {
    FrameSendMessage(text, CTL_TEXT_SET_LITERAL, string);
}
inline void CtlTextGetLiteral(HFrame text, TArray<char16_t>& array) { FrameSendMessage(text, CTL_TEXT_GET, &array); }

// Converts the control's style to the text alignment of FrameAddText.
u32 CtlTextAlignment(u32 style);
