#pragma once
#include "Engine/Frame/Frame.h"

// The title of a group in a list, with an arrow that expands and collapses it. Takes an encoded string.
intptr_t UiCtlGroupHeaderProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {                                      // style
    UI_GROUP_HEADER_FIXED = 0x400,                // without the arrow
    UI_GROUP_HEADER_ARROW_ONLY = 0x800,           // clicks on the title are ignored
};
enum : u32 {
    UI_GROUP_HEADER_IS_OPEN = 64,                 // returns whether it is expanded
    UI_GROUP_HEADER_GET_TEXT = 65,                // a: TArray<char16_t>
    UI_GROUP_HEADER_SET_OPEN = 66,                // a: 0 or 1; without a notification
    UI_GROUP_HEADER_SET_TEXT = 67,                // a: encoded string
};
enum : u32 {
    UI_GROUP_HEADER_NOTIFY_OPEN = 6,              // a: 1 expanded, 0 collapsed
    UI_GROUP_HEADER_NOTIFY_DECODED = 7,           // its title is displayed now
};

// A line between groups.
intptr_t UiCtlGroupSeparatorProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 { UI_SEPARATOR_FAINT = 0x400, UI_SEPARATOR_BAR = 0x800, UI_SEPARATOR_VERTICAL = 0x1000 };      // style

enum : u32 {
    UI_FILE_SEPARATOR = 143760, UI_FILE_SEPARATOR_FAINT = 329728,         // 32 x 4, of which the first row is used
    UI_FILE_SEPARATOR_BAR = 294789,                                       // 32 x 16
};
