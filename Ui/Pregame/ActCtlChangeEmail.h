#pragma once
#include "Engine/Frame/Frame.h"

// Gives the account another e-mail address, which is its name.
intptr_t ActCtlChangeEmailProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 { ACT_EMAIL_NOTIFY_CHANGED = 6, ACT_EMAIL_NOTIFY_CANCELLED = 7 };      // the first: GcAccountNameResult
