#pragma once
#include "Net/Conn/GcPortalApi.h"

// The player logs in with the portal's account. A library of its own talks to the portal; what it hands out goes to the
// auth server. Every login ends in GcEventLogin.

bool GcPortalLoad(const char16_t* portalAddress);       // whether players can log in
void GcPortalStop();
void GcPortalUnload();

// Without name and password: again with the game account that was chosen. Without a character the present one stays.
u32  GcLoginPortal(const char16_t* accountName, const char16_t* password, const char16_t* characterName,
                   const char16_t* extraText);
u32  GcPortalSecondaryAuth(const char16_t* code, u32 remember);     // the answer to GcEventSecondaryAuth
u32  GcPortalGetGameAccounts(PortalAccounts* out);
u32  GcPortalRequestToken(const char16_t* gameAccount);
void GcPortalCancel();
