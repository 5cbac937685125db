#pragma once
#include "Host/HostTypes.h"

// Clipboard, cursors, pointer and keyboard state. All but HostKeyIsDown belong to the thread that owns the windows.

struct HostCursor;

// Units of the text, 0 when there is none; writes what fits. Each call asks the program that has it, which may take a
// second.
u32 HostClipboardGet(char16_t* out, u32 n);
bool HostClipboardSet(const char16_t* text);

// Pixels are opaque from alpha 128 on, else clear. A window shows its cursor while the pointer is over it; without one
// it shows the arrow when its style has HostStyleArrow, else nothing.
HostCursor* HostCursorCreate(u32 width, u32 height, const u32* argb, s32 hotX, s32 hotY);
void HostCursorDestroy(HostCursor* cursor);
void HostWindowSetCursor(HostWindow* window, HostCursor* cursorOrNull);
void HostPointerClip(HostWindow* windowOrNull);       // keeps the pointer in the client area

// While it lasts the pointer is hidden and held, and each move tells the motion since the last one.
bool HostPointerBeginRelative();
void HostPointerEndRelative();                        // the pointer is back where it was

// A virtual key names a place on the keyboard by what a US keyboard has there, whatever the user's layout: letters and
// digits have their ASCII code, and the second key of a kind has bit 31 (right Ctrl and Alt, the keypad's Enter, the
// arrows and the block above them). HostInput.cpp has the whole table.
enum : u32 { HostVkBackspace = 8, HostVkTab = 9, HostVkEnter = 0xD, HostVkShift = 0x10, HostVkCtrl = 0x11, HostVkAlt = 0x12,
             HostVkCapsLock = 0x14, HostVkEscape = 0x1B, HostVkSpace = 0x20, HostVkF1 = 0x70, HostVkPrintScreen = 0x2C,
             HostVkPageUp = 0x80000021, HostVkPageDown = 0x80000022, HostVkEnd = 0x80000023, HostVkHome = 0x80000024,
             HostVkLeft = 0x80000025, HostVkUp = 0x80000026, HostVkRight = 0x80000027, HostVkDown = 0x80000028,
             HostVkInsert = 0x8000002D, HostVkDelete = 0x8000002E, HostVkUnknown = 0xFF };

// Whether the key is held at this moment; Shift, Ctrl and Alt stand for both of their kind. After SIGUSR1 the keys that
// ask for a deadlock report (D, L, Alt, Shift, Ctrl) read as held until each was asked for once.
bool HostKeyIsDown(u32 virtualKey);
bool HostShiftIsHeld();                               // either one, by the messages: input methods keep some presses
bool HostKeyIsToggled(u32 virtualKey);                // Caps Lock
char16_t HostKeyToChar(u32 virtualKey);               // the user's layout, upper case; 0 none
char16_t HostKeyToShortcut(u32 virtualKey);           // its letter or digit, in Russian that of an English keyboard
void HostKeyPress(u32 virtualKey);                    // a KeyDown message (Page Up and Page Down of the candidate list)
