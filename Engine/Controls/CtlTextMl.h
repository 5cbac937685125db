#pragma once
#include "Base/rtl/Array.h"
#include "Engine/Controls/CtlMsg.h"

#include <string>
#include <string_view>

// Text with several styles and colours, and with links. Takes an encoded string, or null. Its markup:
//
//     <c=#rrggbb>...</c>    a colour; also a name such as "@Label", or the value 0xAARRGGBB in decimal. May be nested
//     <a=12>...</a>         a link with that number
//     <quote=5>             the next 5 characters are plain text; without a number, all that follow
//     <p>                   a new paragraph
//     <Emphasis>...</Emphasis>    the text style of that name. May be nested
//
// Unknown tags are ignored. A "<" that doesn't begin a tag is displayed. Style: the vertical alignment and
// CTL_TEXT_RIGHT of CtlText.h, and the bits below.
intptr_t CtlTextMlProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// Returns markup that displays text exactly as it is. Use it for text that other players have written.
std::u16string CtlTextMlQuote(std::u16string_view text);

enum : u32 {
    CTL_TEXT_ML_CENTRE = 0x400,
    CTL_TEXT_ML_SINGLE_LINE = 0x800,            // the same as CTL_TEXT_SINGLE_LINE
    CTL_TEXT_ML_REPORT_LINKS = 0x1000,          // notifies the owner of the links instead of making them clickable
};
struct CtlTextMlLink {
    u32             id;
    const char16_t* text;
};
struct CtlTextMlLinks {
    u32                  count;
    const CtlTextMlLink* links;
};
struct CtlTextMlLinkText {
    u32               id;
    TArray<char16_t>* text;
};
enum : u32 {
    CTL_TEXT_ML_REFRESH = 64,                   // decodes the text again
    CTL_TEXT_ML_GET_LINK_TEXT = 65,             // a: CtlTextMlLinkText
    CTL_TEXT_ML_GET = 66,                       // a: TArray<char16_t>, receives the text without markup
    CTL_TEXT_ML_GET_ENCODED = 67,               // returns the encoded string
    CTL_TEXT_ML_SET_LINK_COLOR = 68,            // a: address of a GrColor
    CTL_TEXT_ML_SET_LINK_EFFECTS = 69,          // a: font effects
    CTL_TEXT_ML_SET_HOVER_COLOR = 70,           // a: address of a GrColor, for the link under the mouse
    CTL_TEXT_ML_SET_COLOR = 71,                 // a: address of a GrColor
    CTL_TEXT_ML_SET_REWRITE = 72,               // a: whether the owner can modify the text
    CTL_TEXT_ML_SET_EFFECTS = 73,               // a: font effects
    CTL_TEXT_ML_SET = 75,                       // a: encoded string
};
enum : u32 {
    CTL_TEXT_ML_NOTIFY_LINKS = 6,               // a: CtlTextMlLinks
    CTL_TEXT_ML_NOTIFY_CLICK = 7,               // a: link; b: 1 if a modifier key was held or for a double click
    CTL_TEXT_ML_NOTIFY_REWRITE = 8,             // a: TArray<char16_t>, the text with markup, which can be modified
    CTL_TEXT_ML_NOTIFY_SHOWN = 9,               // the decoded text is displayed now
};
inline void CtlTextMlSetText(HFrame text, const char16_t* encoded) { FrameSendMessage(text, CTL_TEXT_ML_SET, encoded); }
inline void CtlTextMlSetColor(HFrame text, GrColor color) { FrameSendMessage(text, CTL_TEXT_ML_SET_COLOR, &color); }
inline void CtlTextMlGetLiteral(HFrame text, TArray<char16_t>& out) { FrameSendMessage(text, CTL_TEXT_ML_GET, &out); }
void CtlTextMlGetLinkText(HFrame text, u32 id, TArray<char16_t>& linkText);
