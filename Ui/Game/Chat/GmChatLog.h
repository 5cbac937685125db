#pragma once
#include "Engine/Frame/Frame.h"

// The lines of the chat. While it is not expanded they fade after a while, and the mouse goes through it.
intptr_t GmChatLogProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 { GM_CHAT_LOG_SET_EXPANDED = 64 };       // a: bool
enum : u32 { GM_CHAT_LOG_NOTIFY_NAME = 6 };         // a: const char16_t, of a sender who was clicked
