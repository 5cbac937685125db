#pragma once
#include "Engine/Frame/Frame.h"

// Asks the player to accept the licence agreement of a territory. Create parameter: the territory.
intptr_t ActDlgEulaProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 {
    ACT_EULA_NOTIFY_ACCEPTED = 6,                 // a: the version of the agreement
    ACT_EULA_NOTIFY_DECLINED = 7,
};
