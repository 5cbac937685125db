#pragma once
#include "Engine/Frame/Frame.h"

// Asks for the code that the portal has sent to the player. Create parameter: the value of GcEventSecondaryAuth.
intptr_t ActDlgSecondaryAuthProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 { ACT_CODE_NOTIFY_DONE = 6 };          // the login has continued or was cancelled
