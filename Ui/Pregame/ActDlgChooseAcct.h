#pragma once
#include "Engine/Frame/Frame.h"

// Lets the player pick one of the game accounts that belong to the portal's account.
intptr_t ActDlgChooseAcctProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 { ACT_CHOOSE_NOTIFY_CHOSEN = 6, ACT_CHOOSE_NOTIFY_CANCELLED = 7 };       // a of the first: the name
