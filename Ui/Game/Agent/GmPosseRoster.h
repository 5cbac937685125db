#pragma once
#include "Engine/Frame/FrEvent.h"

// A row of dolls: the player's character and heroes. All rows of this type share one selection.
intptr_t GmPosseRosterProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {
    GM_POSSE_GET_SELECTED = 64,                     // returns the agent
    GM_POSSE_SELECT = 65,                           // a: agent
};
enum : u32 { GM_POSSE_NOTIFY_SELECTED = 6 };        // a: agent
constexpr FrameEvent<> UI_MSG_POSSE_SELECTED = 0x100001AE;      // a row sends this to the others
