#pragma once
#include "Host/HostTypes.h"

// Clipboard, cursors, pointer and keyboard. Call these functions only on the thread that owns the windows, except
// HostKeyIsDown, which any thread may call.

struct HostCursor;

// Returns the length of the text, or 0 if there is none, and writes what fits. Each call requests the text from the
// program that owns the clipboard, which may take a second.
u32  HostClipboardGet(char16_t* out, u32 n);
bool HostClipboardSet(const char16_t* text);

// Pixels with an alpha of at least 128 are opaque, all others are transparent. A window shows its cursor while the
// pointer is over it. Without a cursor, it shows the arrow if its style has HostStyleArrow, else nothing.
HostCursor* HostCursorCreate(u32 width, u32 height, const u32* argb, s32 hotX, s32 hotY);
void HostCursorDestroy(HostCursor* cursor);
void HostWindowSetCursor(HostWindow* window, HostCursor* cursorOrNull);
void HostPointerClip(HostWindow* windowOrNull);       // keeps the pointer inside the client area

// Hides the pointer and locks it in place. Until HostPointerEndRelative, each HostMsgMouseMove reports how far the
// mouse has moved since the previous one.
bool HostPointerBeginRelative();
void HostPointerEndRelative();                        // returns the pointer to its old position

// A virtual key stands for a physical key. It is named after what that key types on a US keyboard, whatever layout the
// user has chosen. Letters and digits have their ASCII code. If a key exists twice, the code of the second one also has
// bit 31 set: right Ctrl and Alt, Enter on the number pad, and the arrow and navigation keys outside the number pad.
// HostInput.cpp contains the whole table.
enum : u32 { HostVkBackspace = 8, HostVkTab = 9, HostVkEnter = 0xD, HostVkShift = 0x10, HostVkCtrl = 0x11,
             HostVkAlt = 0x12, HostVkCapsLock = 0x14, HostVkEscape = 0x1B, HostVkSpace = 0x20, HostVkF1 = 0x70,
             HostVkPrintScreen = 0x2C, HostVkPageUp = 0x80000021, HostVkPageDown = 0x80000022, HostVkEnd = 0x80000023,
             HostVkHome = 0x80000024, HostVkLeft = 0x80000025, HostVkUp = 0x80000026, HostVkRight = 0x80000027,
             HostVkDown = 0x80000028, HostVkInsert = 0x8000002D, HostVkDelete = 0x8000002E, HostVkUnknown = 0xFF };

// Returns true if the key is pressed now. Shift, Ctrl and Alt refer to both keys. After SIGUSR1, the keys for a
// deadlock report (D, L, Alt, Shift, Ctrl) are reported as pressed until each has been queried once.
bool HostKeyIsDown(u32 virtualKey);
// Returns true if either Shift key is down, according to the key events that the program has received. Input methods
// may withhold some of them, so the result can be wrong.
bool HostShiftIsHeld();
bool HostKeyIsToggled(u32 virtualKey);                // Caps Lock
char16_t HostKeyToChar(u32 virtualKey);               // in the user's layout, upper case; 0: none
char16_t HostKeyToShortcut(u32 virtualKey);           // its letter or digit; for other scripts, the English one
void HostKeyPress(u32 virtualKey);                    // queues a KeyDown message
