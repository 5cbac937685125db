#pragma once
#include "Engine/Frame/FrEvent.h"

// The chat window: the log and, while it is open, the tabs of the channels, the input line and the filters.
intptr_t GmChatProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {
    GM_CHAT_COLLAPSE = 64,
    GM_CHAT_FOCUS = 65,                             // if open: focuses the line that has to be filled in next
    GM_CHAT_IS_COLLAPSED = 66,                      // returns a bool
    GM_CHAT_OPEN_FULL = 67,                         // if collapsed: with the filters, until the player closes it
    GM_CHAT_OPEN = 68,                              // if collapsed: for a single message
    GM_CHAT_WHISPER = 69,                           // a: the recipient's name, or null for the last one
};
constexpr FrameEvent<const char16_t*> UI_MSG_CHAT_APPEND_LINK = 0x10000187;     // plain text to append to the message

// Returns true while the player holds the key that makes clicks announce skills, effects and the like to the party.
bool IsActionKeyHeld();

enum : u32 {
    GM_FILE_CHAT_TAB = 134'756,                     // 32 x 32, drawn in nine parts
    GM_FILE_CHAT_BUTTON = 143'014,                  // 64 x 64: two of 40 x 32, to open and to close
};
