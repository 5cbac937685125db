#pragma once
#include "Engine/Frame/Frame.h"

// Takes name and password and logs in with them.
intptr_t ActDlgLoginProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {
    ACT_DLG_LOGIN_SUBMIT = 64,                    // a: the password, for the name that stands there
    ACT_DLG_LOGIN_CLEAR = 65,
    ACT_DLG_LOGIN_WAIT = 66,                      // the login goes on with the account that was chosen
    ACT_DLG_LOGIN_GREETED = 67,                   // the auth server has told its territory
};
enum : u32 {
    ACT_DLG_LOGIN_NOTIFY_DONE = 6,                // a: GcLoginResult
    ACT_DLG_LOGIN_NOTIFY_CREATE = 7,              // an account
    ACT_DLG_LOGIN_NOTIFY_CHOOSE = 9,              // there are several accounts
    ACT_DLG_LOGIN_NOTIFY_CODE = 10,               // a: what the portal asks for
};
