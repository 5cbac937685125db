#pragma once
#include "Base/rtl/Types.h"

// The player logs in with the portal's account. A library of its own talks to the portal; what it hands back goes to the
// auth server. Every login ends in GcEventLogin.

bool GcPortalLoad(const char16_t* portalAddress);       // whether logins are possible
void GcPortalStop();
void GcPortalUnload();

// Without name and password: again with the game account that was chosen. characterName may be null.
u32  GcLoginPortal(const char16_t* accountName, const char16_t* password, const char16_t* characterName, const char16_t* extraText);
u32  GcPortalSecondaryAuth(const char16_t* code, u32 remember);     // the answer to GcEventSecondaryAuth
struct GcPortalAccounts {
    const char16_t* const* names;
    u32 count;
};
u32  GcPortalGetGameAccounts(GcPortalAccounts* out);
u32  GcPortalRequestToken(const char16_t* gameAccount);
void GcPortalCancel();
