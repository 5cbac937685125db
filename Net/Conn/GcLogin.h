#pragma once
#include "Base/rtl/Types.h"

// The data that the portal has issued for a login.
struct GcLoginTicket {
    char16_t accountName[64], characterName[20];
    bool hasNoCharacter;                    // the login screen provided no character's name
    u8   userId[16], token[16];
};
// Logs in to the auth server. The answer is GcEventLogin.
void GcLogin(const GcLoginTicket& ticket);
