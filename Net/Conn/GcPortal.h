#pragma once
#include "Net/Conn/GcPortalApi.h"

// Players log in with their account at the portal. A separate library talks to the portal, and the client passes the
// result to the auth server. Every login ends with GcEventLogin.

bool GcPortalLoad(const char16_t* portalAddress);       // returns whether players can log in
void GcPortalStop();
void GcPortalUnload();

// Starts a login. Without a name and password, it uses the last game account again. Without a character's name, the
// current character stays selected.
u32  GcLoginPortal(const char16_t* accountName, const char16_t* password, const char16_t* characterName,
                   const char16_t* extraText);
u32  GcPortalSecondaryAuth(const char16_t* code, u32 remember);     // answers GcEventSecondaryAuth
u32  GcPortalGetGameAccounts(PortalAccounts* accounts);
u32  GcPortalRequestToken(const char16_t* gameAccount);
void GcPortalCancel();
