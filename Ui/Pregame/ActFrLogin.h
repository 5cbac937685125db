#pragma once
#include "Engine/Frame/Frame.h"

// The login screen: the login dialog, and the dialogs that some accounts have to complete after it.
intptr_t ActFrLoginProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {
    ACT_FR_LOGIN_NOTIFY_DONE = 6,                 // a: GcLoginResult, valid as long as the screen exists
    ACT_FR_LOGIN_NOTIFY_CREATE = 7,               // the player wants to create an account; a: the territory
};
// Logs in with this password and the name that is in the login dialog.
void ActFrLoginSubmitPassword(HFrame screen, const char16_t* password);
