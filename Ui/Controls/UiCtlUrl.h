#pragma once
#include "Engine/Frame/Frame.h"

// A line of text that opens a web page. Create parameter: a UiLink, which also determines the text.
intptr_t UiCtlUrlProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum UiLink : u32 { UI_LINK_SUPPORT = 13, UI_LINK_COUNT = 26 };
constexpr u32 UI_URL_SET_LINK = 75;               // a: UiLink
