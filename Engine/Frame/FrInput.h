#pragma once
#include "Engine/Frame/EvtOs.h"
#include "Engine/Frame/Frame.h"

// Mouse and keyboard input for frames, and mouse cursors.

struct FrameMouseMsg {
    u32 button;                             // for the wheel, its delta
    u32 doubleClick;
    f32 x, y;                               // local; -1 to 1 for FRAME_STYLE_VIEW; the motion for relative events
    u32 inside;                             // 1: the pointer is over this frame
    u32 held;                               // buttons pressed on this frame, after the event
    u32 modifiers;
    FramePoint Point() const { return {x, y}; }
};
struct FrameDragMsg {
    f32 x, y;
    u32 kind;
    void* payload;
    s32* accept;                            // the target sets it to non-zero to accept the drop
    s32 answer;                             // for the source: non-zero if the target accepted
    u32 modifiers;
    u32 doubleClick;
};

enum : u32 {                                // the events for which the frame can be hit
    FRAME_MOUSE_LEFT = 0x01, FRAME_MOUSE_MIDDLE = 0x02, FRAME_MOUSE_RIGHT = 0x04,
    FRAME_MOUSE_DROP = 0x08, FRAME_MOUSE_HOVER = 0x10, FRAME_MOUSE_WHEEL = 0x20,
    FRAME_MOUSE_DEFAULT = FRAME_MOUSE_LEFT | FRAME_MOUSE_HOVER,
    FRAME_MOUSE_WORLD = 0x40,               // no event: marks the world and its names, which move during double clicks
};
u32    FrameSetMouseFlags(HFrame frame, u32 set, u32 clear);    // returns the new flags

// Many people double-click everything. The second press only reaches the frame that got the first one.
enum FrameDoubleClicks : u32 {
    FRAME_DOUBLE_CLICKS_ACCEPT,             // the frame gets both presses; the default
    FRAME_DOUBLE_CLICKS_IGNORE,             // for buttons: ignores second presses, and presses just after it appeared
};
// `subject` identifies what the frame currently stands for, such as the item in a slot. If it changes, the frame is
// treated as a new one: a button that is held on it is released without a click.
void   FrameSetDoubleClicks(HFrame frame, FrameDoubleClicks rule, u64 subject = 0);
HFrame FrameGetMouseOver();
bool   FrameIsMouseOver(HFrame frame);
HFrame FrameGetUnderPointer();                  // also while a button is held or something is dragged
void   FrameCaptureMouseButton(u32 button);     // reports relative motion until the button is released

enum : u32 { FRAME_DRAG_STICKY = 1 };           // ends with the next press of the button instead of its release
// If `size` isn't 0, the payload is copied. Otherwise, the pointer must stay valid until the drag ends.
void   FrameDragBegin(HFrame frame, u32 button, u32 flags, u32 kind, const void* payload, size_t size);
void   FrameDragCancel();

struct FrameKeyMsg {
    u32 code;                               // key index, mapped code or UTF-16 unit
    u32 repeat;                             // 0 for the first key-down event
    u32 modifiers;
};
struct FrameImeListMsg {
    u32 words[8];
    const char16_t* text;
};
struct FrameImeStateMsg {
    u32 state, mode;
};
struct FrameImeReadingMsg {
    u32 words[4];
    const void* data;
};
struct FrameImeCompositionMsg {
    u32 words[5];
    const char16_t* text;
    u32 length;
    const void* second;                     // null when secondCount is 0
    u32 secondCount;
};

bool   FrameSetFocus(HFrame frameOrNone);   // false: the frame isn't visible
HFrame FrameGetFocus();
bool   FrameHasFocus(HFrame frame);
bool   FrameWasShownLongEnough(HFrame frame);  // false: the player can't have meant Enter or Escape for it yet

enum : u32 {
    FRAME_HOTKEY_FIRST = 0x01,              // takes priority over the focus and over other hotkeys
    FRAME_HOTKEY_ALT = 0x02,
    FRAME_HOTKEY_ANY = 0x04,                // with any modifiers
    FRAME_HOTKEY_CONTROL = 0x08,
    FRAME_HOTKEY_REPEAT = 0x10,
    FRAME_HOTKEY_SHIFT = 0x20,
};
void   FrameRegisterHotkey(HFrame frame, u32 keyCode, u32 flags);
void   FrameUnregisterHotkey(HFrame frame, u32 keyCode, u32 flags);
void   FrameUnregisterHotkeys(HFrame frame);
void   FrameCaptureKeys(HFrame frame, u32 flags);   // the frame gets all characters
void   FrameReleaseKeys(HFrame frame);

// Maps each key index to the code that hotkeys get: the index itself, or a command code from EvtKeyCount up.
void   FrameSetKeyMap(u32 count, const u32* codes);
void   FrameGetKeyMap(u32 count, u32* codes);
// Finds the next key with this code. `iterator` starts at 0.
bool   FrameKeyMapFind(u32 code, u32* iterator, u32* key);

// Cursors: six slots that all frames share. A frame can also have a cursor of its own.
struct FrameHotspot {
    u32 x = 0, y = 0;                       // texels from the top-left corner
};
void   FrameSetCursorImage(u32 slot, const char16_t* imageName, FrameHotspot hotspot);
void   FrameSetCursor(HFrame frame, u32 slot);
void   FrameSetCursorByName(HFrame frame, const char16_t* imageName, FrameHotspot hotspot);
// The next two keep the hotspot of the frame's previous cursor.
void   FrameSetCursorName(HFrame frame, const char16_t* imageName);
void   FrameSetCursorModel(HFrame frame, HGrTexture image);
void   FrameClearCursor(HFrame frame);
void   FrameShowCursor(bool show);          // calls are counted
// Creates a frame that follows the pointer, for the image of a dragged object.
HFrame FrameAttachToCursor(u32 style, FrameProc procedure, FrameArg param, FrameSize size, FramePoint offset);
void   FrameDetachFromCursor();
