#pragma once
#include "Engine/Frame/FrEvent.h"

// The window in which the player searches for a party, a hero or a henchman.
intptr_t PtSearchProc(const FrameMsg& msg, FrameArg a, FrameArg b);

constexpr FrameEvent<> UI_MSG_PARTY_SEARCH_CLOSED = 0x100001A3;
constexpr FrameEvent<bool&> UI_MSG_PARTY_SEARCH_IS_OPEN = 0x100001A4;       // set to true by the window
constexpr FrameEvent<> UI_MSG_PARTY_SEARCH_OPENED = 0x100001A5;
