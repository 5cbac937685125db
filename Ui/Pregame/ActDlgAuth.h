#pragma once
#include "Engine/Frame/Frame.h"

// Asks for the password of the account that is playing, because the server has lost its login.
intptr_t ActFrReloginProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 { ACT_RELOGIN_NOTIFY_DONE = 6, ACT_RELOGIN_NOTIFY_CANCELLED = 7 };
