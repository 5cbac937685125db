#pragma once
#include "Engine/Frame/Frame.h"

// The lines of the chat. While it isn't expanded, lines fade out after a while, and the mouse is ignored.
intptr_t GmChatLogProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 { GM_CHAT_LOG_SET_EXPANDED = 64 };       // a: bool
enum : u32 { GM_CHAT_LOG_NOTIFY_NAME = 6 };         // a: const char16_t, the name of the sender that was clicked
