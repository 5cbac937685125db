#pragma once
#include "Engine/Frame/Frame.h"

// The first screen: the login dialog, and whatever the account server wants to know before the player may go on.
intptr_t ActFrLoginProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {
    ACT_FR_LOGIN_NOTIFY_DONE = 6,                 // a: GcLoginResult, which lives as long as the screen
    ACT_FR_LOGIN_NOTIFY_CREATE = 7,               // an account; a: the territory
};
// Logs in with the name that stands there.
void ActFrLoginSubmitPassword(HFrame screen, const char16_t* password);
