#pragma once
#include "Engine/Frame/Frame.h"

// The window in which the player searches for a party, a hero or a henchman.
intptr_t PtSearchProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum PtSearchEvent : u32 {
    UI_MSG_PARTY_SEARCH_CLOSED = 0x100001A3,
    UI_MSG_PARTY_SEARCH_IS_OPEN = 0x100001A4,       // b: u32, set to 1 if the window is open
    UI_MSG_PARTY_SEARCH_OPENED = 0x100001A5,
};
