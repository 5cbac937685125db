#pragma once
#include "Base/rtl/Types.h"

// Logs in to the auth server with what the portal has issued. The answer is GcEventLogin.
struct GcLoginTicket {
    char16_t accountName[64], characterName[20];
    bool hasNoCharacter;                    // the login screen provided no character's name
    u8   userId[16], token[16];
};
void GcLogin(const GcLoginTicket& ticket);
