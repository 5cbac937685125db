#pragma once
#include "Engine/Frame/Frame.h"

// An account at the login portal can have several game accounts. Lets the player select one of them.
intptr_t ActDlgChooseAcctProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 {
    ACT_CHOOSE_NOTIFY_CHOSEN = 6,                 // a: the account's name
    ACT_CHOOSE_NOTIFY_CANCELLED = 7,
};
