#pragma once
#include "Engine/Frame/Frame.h"

// The chat window: the log, and when it is open the channels' tabs, the line to type in and the filters.
intptr_t GmChatProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {
    GM_CHAT_COLLAPSE = 64,
    GM_CHAT_FOCUS = 65,                             // the line that is to be typed next, when it is open
    GM_CHAT_IS_COLLAPSED = 66,                      // answers
    GM_CHAT_OPEN_FULL = 67,                         // when it is collapsed: with the filters, and it stays open
    GM_CHAT_OPEN = 68,                              // when it is collapsed: for one line
    GM_CHAT_WHISPER = 69,                           // a: the name, or null for the last one
};
constexpr u32 UI_MSG_CHAT_APPEND_LINK = 0x10000187; // const char16_t: plain text for the end of the line

// The key with which a click on something tells the party of it.
bool IsActionKeyHeld();

enum : u32 {
    GM_FILE_CHAT_TAB = 134'756,                     // 32 x 32, drawn in nine parts
    GM_FILE_CHAT_BUTTON = 143'014,                  // 64 x 64: two of 40 x 32, to open and to close
};
