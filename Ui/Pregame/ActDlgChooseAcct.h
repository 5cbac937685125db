#pragma once
#include "Engine/Frame/Frame.h"

// Lets the player select one of the game accounts that belong to the account at the portal.
intptr_t ActDlgChooseAcctProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 {
    ACT_CHOOSE_NOTIFY_CHOSEN = 6,                 // a: the account's name
    ACT_CHOOSE_NOTIFY_CANCELLED = 7,
};
