#pragma once
#include "Engine/Frame/Frame.h"

// Logs in once more with the account that plays, when the server has forgotten it.
intptr_t ActFrReloginProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 { ACT_RELOGIN_NOTIFY_DONE = 6, ACT_RELOGIN_NOTIFY_CANCELLED = 7 };
