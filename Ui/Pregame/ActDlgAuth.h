#pragma once
#include "Engine/Frame/Frame.h"

// Asks for the account's password again during the game, because the server no longer considers the player logged in.
intptr_t ActFrReloginProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 { ACT_RELOGIN_NOTIFY_DONE = 6, ACT_RELOGIN_NOTIFY_CANCELLED = 7 };
