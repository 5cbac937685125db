#pragma once
#include "Engine/Frame/Frame.h"

// The player's character and his heroes in a row of dolls. The one that is selected is the same in all such rows.
intptr_t GmPosseRosterProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {
    GM_POSSE_GET_SELECTED = 64,                     // answers the agent
    GM_POSSE_SELECT = 65,                           // a: agent
};
enum : u32 { GM_POSSE_NOTIFY_SELECTED = 6 };        // a: agent
constexpr u32 UI_MSG_POSSE_SELECTED = 0x100001AE;   // from one row to the others
