#pragma once
#include "Engine/Controls/CtlMsg.h"

// An edit box, with auto-completion if it has a list of completions. Takes the initial text as an encoded string, or
// null.
intptr_t CtlEditProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {                                    // style
    CTL_EDIT_INPUT_METHODS = 0x8000,
    CTL_EDIT_MULTILINE = 0x80000,
    CTL_EDIT_SELECT_ON_FOCUS = 0x200000,        // selects all text when the box gets the focus, except by a click
    CTL_EDIT_MASKED = 0x400000,                 // for passwords: shows asterisks and copies nothing
    CTL_EDIT_SECRET = 0x800000,                 // for secrets that are readable while the player types
};
constexpr s32 CTL_EDIT_END = -1;                // the end of the text, in CtlEditSelection
struct CtlEditSelection { s32 start, end; };    // if equal, the position of the caret
struct CtlEditBuffer {
    u32       capacity;                         // including the terminator
    char16_t* text;
};
struct CtlEditMarks {                           // for each character, whether it is marked; until the text changes
    u32        count;
    const u32* marks;
};
struct CtlEditCompletions {
    u32                    count;
    const char16_t* const* texts;
};
enum : u32 {
    CTL_EDIT_SET_SELECTION = 64,                // a: CtlEditSelection
    CTL_EDIT_GET_TEXT = 65,                     // a: CtlEditBuffer
    CTL_EDIT_GET_LENGTH = 66,                   // returns the length without the terminator
    CTL_EDIT_SET_MARKS = 67,                    // a: CtlEditMarks
    CTL_EDIT_SET_MAX_LENGTH = 68,               // a: including the terminator; 0: no limit
    CTL_EDIT_SET_READ_ONLY = 69,                // a: whether the player can't change the text
    CTL_EDIT_SET_HINT = 70,                     // a: encoded string or null, shown in grey while the box is empty
    CTL_EDIT_SET_COMPLETIONS = 71,              // a: CtlEditCompletions
    CTL_EDIT_SET_TEXT = 72,                     // a: text; sends no notification
    CTL_EDIT_LABEL = 73,                        // draws the label
    CTL_EDIT_QUERY_CAPS_TIP = 74,               // a: CtlEditCapsTip
    CTL_EDIT_QUERY_IME = 75,                    // a: CtlEditImeProcs
    CTL_EDIT_IS_READ_ONLY = 76,
    CTL_EDIT_QUERY_POPUP = 77,
};
struct CtlEditCapsTip {                         // the tooltip of a masked box while Caps Lock is on
    u32       text;
    FrameProc procedure;
};
struct CtlEditImeProcs { FrameProc candidates, reading, scrollBar; };
enum : s32 { CTL_EDIT_PART_SELECTION = 1, CTL_EDIT_PART_MODE = 12, CTL_EDIT_PART_MARK = 13 };
enum : u32 {
    CTL_EDIT_NOTIFY_CHANGED = 6,                // by the player
    CTL_EDIT_NOTIFY_FOCUS = 7, CTL_EDIT_NOTIFY_FOCUS_LOST = 8,
    // The owner returns 1 if it has handled the key.
    CTL_EDIT_NOTIFY_ENTER = 9, CTL_EDIT_NOTIFY_ESCAPE = 10, CTL_EDIT_NOTIFY_TAB = 11,
};

void CtlEditSetText(HFrame edit, const char16_t* text);
void CtlEditGetText(HFrame edit, u32 capacity, char16_t* buffer);
std::u16string CtlEditGetText(HFrame edit);
void CtlEditSetSelection(HFrame edit, s32 start, s32 end);
