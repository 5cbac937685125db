#pragma once
#include "Engine/Frame/FrContent.h"
#include "Engine/Frame/FrText.h"

// The conventions of all controls.
//
// A control is a frame procedure named Ctl...Proc, to be passed to FrameCreate. What the control "takes" is the `param`
// of FrameCreate. Its own messages are numbered from 64, the notifications to its parent from 6. It has no look of its
// own. A skin is a procedure whose base is the control's. The skin therefore gets every message first, and can draw the
// control or override its properties:
//   - parts: message 1 draws the background (part 0) and the other parts of the control;
//   - labels: a message with a FrameDrawMsg draws text; its `words` are the alignment (FRAME_TEXT_...), the effects
//     and the state (CTL_LABEL_...);
//   - queries: the message passes a record with the control's default metrics or procedures, which can be overwritten.
//
// Lengths are in UI units and y points up, as in all frames (Frame.h). Integers, frames and strings are passed
// directly; colours, fractions and records by address. A message that returns a value also writes it to the address in
// argument b, if there is one. Style bits from 0x400 up belong to the control; unknown bits have no effect.

constexpr u32 CTL_LABEL_GREY = 0x1, CTL_LABEL_SELECTED = 0x2;

// Draws a label with the control's default look. `color` replaces its colour, unless the label is grey.
void CtlDrawLabel(const FrameMsg& msg, const FrameDrawMsg& label, GrColor color = 0);
// Sends `message` with a label to the frame's own procedures, which draw the label.
void CtlSendLabel(const FrameMsg& msg, u32 message, const std::u16string& text, const FrameRect& rect, u32 alignment,
                  u32 effects = 0, u32 state = 0);

// Returns the width of the text when it is drawn on a single line.
f32 CtlTextWidth(HFrame frame, std::u16string_view text, s32 style = FrameOwnStyle, u32 effects = 0);

void CtlFillRect(HFrame frame, const FrameRect& rect, GrColor color, u32 layer);

// Answers a message: returns `value`, and also writes it to `resultOrNull`, which is argument b of the message.
intptr_t CtlAnswer(FrameArg resultOrNull, intptr_t value);

// Writes null-terminated text to the TArray<char16_t> in a message.
void CtlAnswerText(FrameArg array, const std::u16string& text);

// Requests a new layout and notifies the parents that the frame's size may change, unless the frame is being destroyed.
void CtlUpdateLayout(HFrame frame);

// Calls `visit` for each child in the order of creation. `visit` must not destroy children.
template <typename Visit>
void CtlForEachChild(HFrame frame, const Visit& visit) {
    for (HFrame child = FrameGetRelative(frame, FRAME_FIRST); child; child = FrameGetRelative(frame, FRAME_NEXT, child))
        visit(child);
}

// These convert a message argument to a function pointer, and a function pointer to a message argument.
template <typename F>
F CtlToFunction(FrameArg argument) { return reinterpret_cast<F>(argument.Word()); }
template <typename F>
FrameArg CtlFromFunction(F* function) { return reinterpret_cast<uintptr_t>(function); }

// Sets the texture of 16 x 16 texels that all controls use for the border around the button with the keyboard focus.
void CtlSetFrameArt(HGrTexture texture);
void CtlClearFrameArt();
void CtlDrawFocusArt(HFrame frame, const FrameRect& rect, u32 layer);

// Sends a message without arguments and returns the control's result.
inline intptr_t CtlQuery(HFrame frame, u32 message) {
    intptr_t value = 0;
    FrameSendMessage(frame, message, {}, &value);
    return value;
}
