#pragma once
#include "Engine/Frame/Frame.h"
#include "Net/Conn/GcEvent.h"

// Error pages, which cover the parent until the player closes them.

enum : u32 {                                      // notifications to the parent, sent after the page was destroyed
    UI_ERROR_NOTIFY_CLOSED = 6,
    UI_ERROR_NOTIFY_AGREED = 7,                   // for pages that ask whether to continue
};

// Shows the error in the answer to a request. `answer` is the message that a window received, or its data.
void UiErrorSetText(HFrame parent, u32 childId, const FrameAppEventMsg& answer);
template <typename Answer>
void UiErrorSetText(HFrame parent, u32 childId, GcEvent<Answer> event, const std::type_identity_t<Answer>& answer) {
    UiErrorSetText(parent, childId, {event, 0, sizeof answer, &answer});
}
void UiErrorShowResult(HFrame parent, u32 childId, u32 result);
// Shows why the server has refused the name of a character.
void UiPregameShowNameError(HFrame parent, u32 childId, u32 result, const char16_t* name);

// Shows the caller's text in a centred box, and returns the page. A plain box has no icon.
HFrame UiMessageBoxCreate(HFrame parent, u32 childId, const char16_t* text, bool isPlain = false,
                          bool alignLeft = false);

// The text of an error page, for code that shows it elsewhere.
struct UiErrorText {
    const char16_t* text;                         // encoded string
    u32 code;                                     // the code that players quote to support
};
UiErrorText UiErrorGetText(u32 event, const void* record);
constexpr char16_t UI_ERROR_ORDER_IS_OPEN[] =
    u"The store has not answered. Your order may have been carried out anyway: "
    u"check your account before you buy again.";

// Asks for the password again instead of showing a message.
intptr_t UiReauthPageProc(const FrameMsg& msg, FrameArg a, FrameArg b);
