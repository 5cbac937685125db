#pragma once
#include "Base/rtl/Types.h"

// Input events, and the state of the input devices as of the last delivered event. During a replay, this state
// follows the recording, not the real devices.

enum : u32 {
    EvtKeyAlt = 0, EvtKeyControl = 1, EvtKeyShift = 2, EvtKeyCapsLock = 5, EvtKeyEscape = 9, EvtKeyPrintScreen = 16,
    EvtKeyBackspace = 18, EvtKeyDelete = 19, EvtKeyEnter = 20, EvtKeySpace = 21, EvtKeyTab = 22, EvtKeyEnd = 23,
    EvtKeyHome = 24, EvtKeyPageDown = 26, EvtKeyPageUp = 27, EvtKeyDown = 28, EvtKeyLeft = 29, EvtKeyRight = 30,
    EvtKeyUp = 31, EvtKeyF1 = 32, EvtKeyF12 = 43, EvtKey0 = 48, EvtKeyA = 65, EvtKeyKeypadEnter = 105,
    EvtKeyExtraButton = 107, EvtKeyOther = 116, EvtKeyCount = 117,
};
enum : u32 { EvtModAlt = 1, EvtModControl = 2, EvtModShift = 4 };
enum : u32 { EvtButtonLeft = 0, EvtButtonMiddle = 1, EvtButtonRight = 2, EvtButtonNone = 5 };
constexpr u32 EvtKeyRepeat = 0x4000;        // in the flags of keys and characters

struct EvtKey {
    u32 key;
    u32 flags;                              // EvtKeyRepeat if the key was already down
    u32 modifiers;                          // including this key
};
struct EvtChar {
    u32 character;                          // one UTF-16 unit
    u32 flags;                              // EvtKeyRepeat if the key is held
    u32 modifiers;
};
struct EvtMouse {
    u32 button;
    u16 doubleClick;                        // 1: double click; 2: another quick press after one
    u16 msAgo;                              // how long ago the press was made, if the window system reports it
    f32 x, y;                               // 0 to 1 from the left and from the bottom; infinite outside the window
    u32 held;                               // bit n: button n is pressed, after this event
    u32 modifiers;
};
struct EvtScreenSize {
    u32 width, height;                      // pixels
};

// Events of input methods. Sizes are in bytes; the text or data follows the record.
struct EvtImeList {
    u32 words[7];
    u32 size;
    const char16_t* Text() const { return reinterpret_cast<const char16_t*>(this + 1); }
};
struct EvtImeState {
    u32 hidesWindows;                       // not 0: the input method doesn't show windows of its own
    u32 state;                              // bit 0: open; the upper half is the conversion mode
    u32 mode;
};
struct EvtImeReading {
    u32 words[3];
    u32 size;
    const void* Data() const { return this + 1; }
};
struct EvtImeNotice {
    u32 words[3];
};
struct EvtImeComposition {
    u32 words[5];
    u32 secondCount;                        // 0: no second text follows the first
    u32 textSize;
    u32 secondSize;
    u32 size;                               // of both strings
    const char16_t* Text() const { return reinterpret_cast<const char16_t*>(this + 1); }
};

bool EvtIsKeyDown(u32 key);
bool EvtIsKeyToggled(u32 key);              // only EvtKeyCapsLock
bool EvtIsButtonDown(u32 button);
EvtScreenSize EvtGetScreenSize();
u32  EvtGetImeState();
u32  EvtGetImeMode();
void EvtSetImeState(u32 state, u32 mode);

// Hides the pointer for mouse look. While the button is held, motion is reported as relative events.
void EvtCaptureMouseButton(u32 button);
