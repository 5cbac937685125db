#pragma once
#include "Engine/Frame/EvtOs.h"
#include "Engine/Frame/Frame.h"

// Mouse, keyboard and pointer images of frames.

struct FrameMouseMsg {
    u32 button;                             // of the wheel: its delta
    u32 doubleClick;
    f32 x, y;                               // local; -1 to 1 for FRAME_STYLE_VIEW; relative motion: the motion
    u32 inside;                             // 1: the frame is the one under the pointer
    u32 held;                               // buttons this frame holds, after the event
    u32 modifiers;
    FramePoint Point() const { return {x, y}; }
};
struct FrameDragMsg {
    f32 x, y;
    u32 kind;
    void* payload;
    s32* accept;                            // to the target, which writes non-zero
    s32 answer;                             // to the source
    u32 modifiers;
    u32 doubleClick;
};

enum : u32 {                                // which hit tests find the frame
    FRAME_MOUSE_LEFT = 0x01, FRAME_MOUSE_MIDDLE = 0x02, FRAME_MOUSE_RIGHT = 0x04,
    FRAME_MOUSE_DROP = 0x08, FRAME_MOUSE_HOVER = 0x10, FRAME_MOUSE_WHEEL = 0x20,
    FRAME_MOUSE_DEFAULT = FRAME_MOUSE_LEFT | FRAME_MOUSE_HOVER,
    FRAME_MOUSE_WORLD = 0x40,               // finds none: of the world and its names, which move under a double click
};
u32    FrameSetMouseFlags(HFrame frame, u32 set, u32 clear);    // the new flags

// Many people double-click everything. The second press reaches nothing but what the first one has met.
enum FrameDoubleClicks : u32 {
    FRAME_DOUBLE_CLICKS_ACCEPT,             // hears both; what frames begin with
    FRAME_DOUBLE_CLICKS_IGNORE,             // a button: hears one, and none before the player can have seen it
};
// subject: what a press would be about now. With another one it is another frame to them.
void   FrameSetDoubleClicks(HFrame frame, FrameDoubleClicks rule, u64 subject = 0);
HFrame FrameGetMouseOver();
bool   FrameIsMouseOver(HFrame frame);
HFrame FrameGetUnderPointer();                  // also while something is held or dragged
void   FrameCaptureMouseButton(u32 button);     // motion becomes relative until the button is released

enum : u32 { FRAME_DRAG_STICKY = 1 };           // ends with the next press of its button, not with the release
// With a size the payload is copied; without, the pointer stays the caller's.
void   FrameDragBegin(HFrame frame, u32 button, u32 flags, u32 kind, const void* payload, size_t size);
void   FrameDragCancel();

struct FrameKeyMsg {
    u32 code;                               // key index, mapped code or UTF-16 unit
    u32 repeat;                             // 0 for the first key-down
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

bool   FrameSetFocus(HFrame frameOrNone);   // false: refused, since the frame isn't visible
HFrame FrameGetFocus();
bool   FrameHasFocus(HFrame frame);
bool FrameWasShownLongEnough(HFrame frame);    // else it has just come up, and Enter or Escape is no answer to it

enum : u32 {
    FRAME_HOTKEY_FIRST = 0x01,              // wins over the focus and over registrations without it
    FRAME_HOTKEY_ALT = 0x02,
    FRAME_HOTKEY_ANY = 0x04,                // whatever the modifiers
    FRAME_HOTKEY_CONTROL = 0x08,
    FRAME_HOTKEY_REPEAT = 0x10,
    FRAME_HOTKEY_SHIFT = 0x20,
};
void   FrameRegisterHotkey(HFrame frame, u32 keyCode, u32 flags);
void   FrameUnregisterHotkey(HFrame frame, u32 keyCode, u32 flags);
void   FrameUnregisterHotkeys(HFrame frame);
void   FrameCaptureKeys(HFrame frame, u32 flags);   // every character
void   FrameReleaseKeys(HFrame frame);

// What hotkeys hear for each key index: the index itself, or a command code from EvtKeyCount up.
void   FrameSetKeyMap(u32 count, const u32* codes);
void   FrameGetKeyMap(u32 count, u32* codes);
bool   FrameKeyMapFind(u32 code, u32* iterator, u32* key);

// Pointer images: six shared slots, and one image of its own for any frame
struct FrameHotspot {
    u32 x = 0, y = 0;                       // texels from the top-left corner
};
void   FrameSetCursorImage(u32 slot, const char16_t* imageName, FrameHotspot hotspot);
void   FrameSetCursor(HFrame frame, u32 slot);
void   FrameSetCursorByName(HFrame frame, const char16_t* imageName, FrameHotspot hotspot);
void   FrameSetCursorName(HFrame frame, const char16_t* imageName);
void   FrameSetCursorModel(HFrame frame, HGrTexture image);
void   FrameClearCursor(HFrame frame);
void   FrameShowCursor(bool show);          // counted
// A frame that follows the pointer, for the image of what is dragged
HFrame FrameAttachToCursor(u32 style, FrameProc procedure, FrameArg param, FrameSize size, FramePoint offset);
void   FrameDetachFromCursor();
