#pragma once
#include "Engine/Frame/Frame.h"

// Explains that the account's e-mail address isn't confirmed yet. Create parameter: GcLoginResult.
intptr_t ActDlgValidationErrorProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 {
    ACT_VALIDATION_NOTIFY_CHANGE = 6,             // the player wants to change the address
    ACT_VALIDATION_NOTIFY_CANCELLED = 7,
    ACT_VALIDATION_NOTIFY_CONTINUE = 8,
    ACT_VALIDATION_NOTIFY_SENT = 9,               // another confirmation mail was sent
};
