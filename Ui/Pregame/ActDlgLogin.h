#pragma once
#include "Engine/Frame/Frame.h"

// Asks for the account's name and password, and logs in with them.
intptr_t ActDlgLoginProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {
    ACT_DLG_LOGIN_SUBMIT = 64,                    // logs in with the typed name; a: the password
    ACT_DLG_LOGIN_CLEAR = 65,
    ACT_DLG_LOGIN_WAIT = 66,                      // shows that the login continues, with the selected account
    ACT_DLG_LOGIN_TERRITORY_RECEIVED = 67,        // the auth server has sent its territory
};
enum : u32 {
    ACT_DLG_LOGIN_NOTIFY_DONE = 6,                // a: GcLoginResult
    ACT_DLG_LOGIN_NOTIFY_CREATE = 7,              // the player wants to create an account
    ACT_DLG_LOGIN_NOTIFY_CHOOSE = 9,              // the player has to select one of several accounts
    ACT_DLG_LOGIN_NOTIFY_CODE = 10,               // the portal requires a code; a: the value of GcEventSecondaryAuth
};
