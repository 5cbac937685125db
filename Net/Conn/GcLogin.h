#pragma once
#include "Base/rtl/Types.h"

// Presents what the portal has handed out to the auth server. Answered by GcEventLogin.
struct GcLoginTicket {
    char16_t accountName[64], characterName[20];
    bool hasNoCharacter;                    // the login screen gave no character's name
    u8   userId[16], token[16];
};
void GcLogin(const GcLoginTicket& ticket);
