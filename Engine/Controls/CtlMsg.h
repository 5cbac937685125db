#pragma once
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrText.h"

// What all controls share.
//
// A control is a frame procedure named Ctl...Proc for FrameCreate. It hears messages from 64 up, each with a meaning of
// its own, and tells its parent with notifications from 6 up. It has no look: a skin names it as its base procedure, so
// that it sees every message first, and answers three kinds of questions:
//   - parts: message 1 draws the background (part 0) and the control's other pieces;
//   - labels: a message with a FrameDrawMsg draws a text; words are the alignment (FRAME_TEXT_...), the effects and the
//     state (CTL_LABEL_...);
//   - queries: a record that holds the control's own metrics or procedures, to be overwritten.
//
// Lengths are UI units, and y goes up, as in all frames (Frame.h). Whole numbers, frames and texts are handed over as
// they are; colours, fractions and records by their address.
// A message that answers a value writes it through argument b when that is given, and returns it too. Style bits from
// 0x400 up are a control's own; those that it doesn't know do nothing.

constexpr u32 CTL_LABEL_GREY = 0x1, CTL_LABEL_SELECTED = 0x2;

// Draws a label as a control does without a skin, or with the skin's colour.
void CtlDrawLabel(const FrameMsg& msg, const FrameDrawMsg& label, GrColor color = 0);
// Asks the frame's own procedures to draw a label with that message.
void CtlSendLabel(const FrameMsg& msg, u32 message, const std::u16string& text, const FrameRect& rect, u32 alignment,
                  u32 effects = 0, u32 state = 0);

// Of a text in one line.
f32 CtlTextWidth(HFrame frame, std::u16string_view text, s32 style = FrameOwnStyle, u32 effects = 0);

void CtlFillRect(HFrame frame, const FrameRect& rect, GrColor color, u32 layer);

// Answers a value to a message.
intptr_t CtlAnswer(FrameArg out, intptr_t value);

// Answers a text with its terminator into a TArray<char16_t>.
void CtlAnswerText(FrameArg out, const std::u16string& text);

// Asks for a new layout, and tells the frames around that the size may be another one; not for a frame on its way out.
void CtlContentChanged(HFrame frame);

// In the order of their creation. None may go meanwhile.
template <typename Visit>
void CtlForEachChild(HFrame frame, const Visit& visit) {
    for (HFrame child = FrameGetRelative(frame, FRAME_FIRST); child; child = FrameGetRelative(frame, FRAME_NEXT, child))
        visit(child);
}

// Functions as arguments.
template <typename F>
F CtlToFunction(FrameArg argument) { return reinterpret_cast<F>(argument.Word()); }
template <typename F>
FrameArg CtlFromFunction(F* function) { return reinterpret_cast<uintptr_t>(function); }

// Art for all controls: a texture of 16 x 16 that marks the button with the keyboard focus.
void CtlSetFrameArt(HGrTexture texture);
void CtlClearFrameArt();
void CtlDrawFocusArt(HFrame frame, const FrameRect& rect, u32 layer);

// What a control answers to a question without arguments.
inline intptr_t CtlGetMsg(HFrame frame, u32 message) {
    intptr_t value = 0;
    FrameSendMessage(frame, message, {}, &value);
    return value;
}
