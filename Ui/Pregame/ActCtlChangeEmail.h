#pragma once
#include "Engine/Frame/Frame.h"

// Lets the player change the account's e-mail address, which is also its name.
intptr_t ActCtlChangeEmailProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 {
    ACT_EMAIL_NOTIFY_CHANGED = 6,                 // a: GcAccountNameResult
    ACT_EMAIL_NOTIFY_CANCELLED = 7,
};
