#pragma once
#include "Host/HostTypes.h"

// Clipboard, cursors, pointer and keyboard state.

struct HostCursor;

u32  HostClipboardGet(char16_t* out, u32 n);          // units of the text, 0 when there is none
bool HostClipboardSet(const char16_t* text);
HostCursor* HostCursorCreate(u32 width, u32 height, const u32* argb, s32 hotX, s32 hotY);
void HostCursorDestroy(HostCursor* cursor);
void HostWindowSetCursor(HostWindow* window, HostCursor* cursorOrNull);      // null: no pointer is shown
void HostPointerShow(bool on);
void HostPointerClip(HostWindow* windowOrNull);
bool HostPointerBeginRelative();
void HostPointerEndRelative();
bool HostKeyIsDown(u32 virtualKey);                   // at this moment; any thread
bool HostKeyIsToggled(u32 virtualKey);                // Caps Lock
char16_t HostKeyToChar(u32 virtualKey);               // the user's layout, upper case; 0 none
void HostKeyPress(u32 virtualKey);                    // a KeyDown message (Page Up and Page Down of the candidate list)
