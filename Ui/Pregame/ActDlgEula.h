#pragma once
#include "Engine/Frame/Frame.h"

// The licence agreement of a territory, which is the create parameter, in the player's language.
intptr_t ActDlgEulaProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 { ACT_EULA_NOTIFY_ACCEPTED = 6, ACT_EULA_NOTIFY_DECLINED = 7 };    // a of the first: the version
