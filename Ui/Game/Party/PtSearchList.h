#pragma once
#include "Engine/Frame/Frame.h"

// The pages of the party search window, which is the only place where they are used. They update themselves.

intptr_t PtSearchPartyListProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t PtSearchHeroListProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t PtSearchHenchmanListProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 { PT_SEARCH_GET_SELECTED = 64 };         // returns the selected listing, hero or henchman's agent; 0: none
enum : u32 { PT_SEARCH_NOTIFY_DOUBLE_CLICK = 6, PT_SEARCH_NOTIFY_SELECTED = 7 };
