#pragma once
#include "Engine/Frame/Frame.h"
#include "Net/Conn/GcEvent.h"

#include <cstring>

// The input fields for the account name, the password and a character's name. Create parameter: ActLoginPrefill.
intptr_t ActCtlLoginProc(const FrameMsg& msg, FrameArg a, FrameArg b);

enum : u32 {                                      // style
    ACT_LOGIN_FIXED_ACCOUNT = 0x400, ACT_LOGIN_FIXED_CHARACTER = 0x800, ACT_LOGIN_NO_REMEMBER = 0x1000,
};
struct ActLoginPrefill {
    const char16_t *account = u"", *character = u"";
};

// The login data that the player has typed. The destructor wipes it from memory.
struct LoginCredentials {
    char16_t account[64] = {}, password[102] = {}, character[20] = {};
    ~LoginCredentials() { explicit_bzero(this, sizeof *this); }
};

enum : u32 {
    ACT_LOGIN_GET = 1064,                         // a: LoginCredentials
    ACT_LOGIN_CLEAR = 1065,
    ACT_LOGIN_CLEAR_PASSWORD = 1066,
    ACT_LOGIN_IS_COMPLETE = 1067,                 // returns whether a name and a password were typed
    ACT_LOGIN_FOCUS_ACCOUNT = 1068,
    ACT_LOGIN_FOCUS = 1069,                       // the first field that is still empty
    ACT_LOGIN_SET_OPERATOR = 1070,                // a: ActOperator
};
enum : u32 { ACT_LOGIN_NOTIFY_CHANGED = 6 };      // a: whether a name and a password were typed

// Shows why a login failed, in a child of the dialog. If `needsWebsite` is set, the message says that this account can
// only log in on the website.
void ActLoginShowError(HFrame dialog, u32 childId, GcLoginResult login, bool needsWebsite = false);

// In China, two companies operate the game, each with its own accounts. ACT_OPERATOR_NONE is for all other accounts.
enum ActOperator : u32 { ACT_OPERATOR_NONE, ACT_OPERATOR_ONE, ACT_OPERATOR_TWO };
