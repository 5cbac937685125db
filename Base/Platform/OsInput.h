#pragma once
#include "Host/HostWindow.h"

// Converts the window's messages to input records. Messages are queued when they arrive; the event layer empties the
// queue on the same thread. Keys are identified by their position on the keyboard, regardless of the user's layout.

enum : u32 {                                    // OsInputRecord::type              fields
    OsInputChar = 0,                            // value: UTF-16 unit; flags
    OsInputNotice0 = 2, OsInputNotice1 = 3,
    OsInputImeChanged = 4, OsInputImeOpened = 5,        // extra: the candidate list
    OsInputImeClosed = 6,
    OsInputImeChar = 7,                         // like OsInputChar, from an input method
    OsInputImeState = 8,                        // x, value, flags: the three values of the state
    OsInputImeReading = 9,                      // extra
    OsInputImeEnd = 10, OsInputImeWords = 11,
    OsInputComposition = 12,                    // extra: the text while it is typed
    OsInputKeyDown = 13, OsInputKeyUp = 14,     // value: the key's index; flags
    OsInputFocusOut = 15,
    OsInputButtonDown = 16,                // x, y; value: 0 left, 1 middle, 2 right, 3 and 4 extra; flags: HostPress...
    OsInputMouseLeave = 17,
    OsInputMouseMove = 18,                      // x, y in client pixels; in relative mode the motion
    OsInputButtonUp = 19,                       // x, y, value
    OsInputCaptureLost = 20,                    // no button is held any more
    OsInputWheel = 21,                          // x, y; value: 120 for each notch, signed
    OsInputMove = 22,                           // x, y
    OsInputActivateApp = 23, OsInputActivate = 24,      // value 1 or 0
    OsInputFocusIn = 25,
    OsInputSize = 26,                           // x: width, y: height
    OsInputTimer = 27,
};
constexpr u32 OsInputWasDown = 0x4000;          // in flags: the key was already down; always set when it is released
constexpr u32 OsInputUnknownKey = 116;

struct OsInputRecord {
    u32   type;
    s32   x, y;
    u32   value, flags;
    void* extra;                                // a block that the reader frees with MemFree, or null
};

// Messages that the input-method layer posts to itself (HostMessage::kind).
enum : u32 {
    OsInputMsgDriverFailed = 0x8000, OsInputMsgDeviceReset = 0x8001, OsInputMsgImeState = 0x8002,
    OsInputMsgImeChar = 0x8003, OsInputMsgImeFirst = 0x8004, OsInputMsgImeLast = 0x800A,
};

// The input-method layer. It registers itself before the game's window is created. Without it, no text can be composed.
struct OsInputMethod {
    bool (*filterMessage)(const HostMessage& message);              // true: handled, and posted again in another form
    bool (*translateMessage)(const HostMessage& message, OsInputRecord* record);
    bool (*translatePosted)(const HostMessage& message, OsInputRecord* record);
    void (*onSetFocus)();
    void (*onKillFocus)();
    bool (*peekMessage)();
    bool (*getMessage)(HostMessage& message, bool& consumed);       // false: quit
    void (*sendPageDown)();
    void (*sendPageUp)();
    void (*setText)(const char16_t* text, u32 count);
    u32  (*setCursorState)(u32 a, u32 b, u32 c);
    u32  (*setCompositionRect)(u32 left, u32 top, u32 right, u32 bottom);
};
void OsInputSetMethod(const OsInputMethod& method);

// Called by the window procedure for every message. Returns true if the input-method layer has handled the message. In
// this case, the window procedure must skip the default handling.
bool OsInputOnWindowMessage(const HostMessage& message);
void OsInputPostRecord(const HostMessage& message);
bool OsInputGetRecord(OsInputRecord* record);   // false: no records left
// Converts a message to a record, and returns false if there is none for it. Also performs the default action: a close
// message closes the window, and changes of the focus are passed to the input-method layer.
bool OsInputTranslate(const HostMessage& message, OsInputRecord* record);
// Call this once in each cycle of the event loop. Removes the records that were read, and all others at the third call
// after they arrived. If a close message is removed without having been read, this closes the window.
void OsInputCompactQueue(HostWindow* window);
bool OsInputPumpMessage(bool& quit);            // dispatches one message; false: there is none

bool OsInputIsKeyDown(u32 keyIndex);            // right now; only Alt, Ctrl, Shift, Space and the right arrow
bool OsInputIsShiftDown(u32 keyIndex);          // as of the messages received so far; only Shift (2)
bool OsInputIsCapsLockOn(u32 keyIndex);         // only Caps Lock (5)
char16_t OsInputKeyToChar(u32 keyIndex);        // the character on that key in the user's layout, upper case; 0: none

bool OsInputBeginRelativeMouse();               // hides and locks the pointer; moves then report the motion
void OsInputEndRelativeMouse();

// Called by the edit box; passed on to the input method.
void OsInputSendPageDown();
void OsInputSendPageUp();
void OsInputSetEditText(const char16_t* text, u32 count);
u32  OsInputSetCursorState(u32 a, u32 b, u32 c);
u32  OsInputSetCompositionRect(u32 left, u32 top, u32 right, u32 bottom);
