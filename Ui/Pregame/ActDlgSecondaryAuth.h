#pragma once
#include "Engine/Frame/Frame.h"

// Asks for the code that the login portal requires, which players receive by e-mail or from a device. Create parameter:
// the value of GcEventSecondaryAuth.
intptr_t ActDlgSecondaryAuthProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 { ACT_CODE_NOTIFY_CANCELLED = 6 };
