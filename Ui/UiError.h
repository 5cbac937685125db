#pragma once
#include "Engine/Frame/Frame.h"
#include "Net/Conn/GcEvent.h"

// Tells the player what went wrong, on a page that lies over the parent until it is closed.

enum : u32 {                                      // notifications to the parent; the page is gone by then
    UI_ERROR_NOTIFY_CLOSED = 6,
    UI_ERROR_NOTIFY_AGREED = 7,                   // some pages ask whether to go on
};

// The answer to a request: the event and its record.
void UiErrorSetText(HFrame parent, u32 childId, u32 event, const void* record);
void UiErrorShowResult(HFrame parent, u32 childId, u32 result);
// The same about a name that the player typed.
void UiPregameShowNameError(HFrame parent, u32 childId, u32 result, const char16_t* name);

// A message of the caller's own. The box stands in the middle; a plain one has no sign, and its text may be aligned to
// the left. Returns the page.
HFrame UiMessageBoxCreate(HFrame parent, u32 childId, const char16_t* text, bool isPlain = false,
                          bool alignLeft = false);

// What a page says, for those who show it elsewhere.
struct UiErrorText {
    const char16_t* text;                         // coded
    u32 code;                                     // as the player reports it
};
UiErrorText UiErrorGetText(u32 event, const void* record);
constexpr char16_t UI_ERROR_ORDER_IS_OPEN[] =
    u"The store has not answered. Your order may have been carried out all the same: "
    u"see what your account has before you buy again.";

// Asks for the password again, in place of a message.
intptr_t UiReauthPageProc(const FrameMsg& msg, FrameArg a, FrameArg b);
