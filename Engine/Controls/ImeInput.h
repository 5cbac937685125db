#pragma once
#include "Base/Platform/OsInput.h"

// Input methods. The desktop composes the text and displays its own candidates. This layer converts the desktop's
// messages to records for edit boxes, and enables composition while an edit box needs it.

void ImeInputInit();
void ImeInputAttachWindow(HostWindow* window);
void ImeInputDetachWindow(HostWindow* window);
void ImeInputSetFullScreen(u32 fullScreen);
void ImeInputEnable(HostWindow* window, bool isPlain);            // plain: without composition
void ImeInputDisable(HostWindow* window);
void ImeInputCancelComposition();
void ImeInputCompleteComposition();
// The desktop's candidate list can't be controlled, so these do nothing.
void ImeInputCloseCandidates(u32 index);
void ImeInputSelectCandidate(u32 a, u32 b);
void ImeInputSelectCandidatePage(u32 a, u32 b);

// Called by the window's message loop and input translation.
bool ImeFilterMessage(const HostMessage& message);                // true: handled, and posted again in another form
bool ImeTranslateMessage(const HostMessage& message, OsInputRecord* record);
bool ImeTranslatePosted(const HostMessage& message, OsInputRecord* record);
void ImeOnSetFocus();
void ImeOnKillFocus();
bool ImePeekMessage();
bool ImeGetMessage(HostMessage& message, bool& isConsumed);       // false: quit

// Called by the edit box through OsInput.
void ImeSendPageDown();
void ImeSendPageUp();
void ImeSetText(const char16_t* text, u32 count);
u32  ImeSetCursorState(u32 a, u32 b, u32 c);                      // returns c
u32  ImeSetCompositionRect(u32 left, u32 top, u32 right, u32 bottom);     // window pixels, y points down

// The data of an OsInputComposition record. The text follows it.
struct ImeComposition {
    u32 caret;                                  // in UTF-16 units
    u32 selected;                               // length of the selection, which begins at the caret
    u32 unused[3];
    u32 secondCount;                            // no second text follows
    u32 textSize, secondSize;                   // bytes
};
