#pragma once
#include "Host/HostNet.h"

// The interface between the client and the portal's login library: twelve functions that the library exports with C
// linkage and the names below, and one callback. Strings are UTF-16. `one` and `zero` are always 1 and 0.

constexpr char16_t PortalGameCode[] = u"tv1";

struct PortalAccounts {
    const char16_t* const* names;
    u32 count;
};

enum class PortalNote : u32 {
    Login = 0,                          // answers PortalLogin and PortalLoginSecondaryAuth
    SecondaryAuth = 1,                  // `value` is what the player has to enter
    Token = 2,                          // answers PortalRequestGameToken
    Accounts = 4,                       // answers PortalListGameAccounts
    Quiet = 6,                          // is ignored
};
struct PortalRecord {
    u16 status[4];                      // the first is 0 if the call succeeded
    u32 value;
    u8  token[16];
    PortalAccounts accounts;
};
using PortalCallback = void (*)(u32 note, u32 parameter, const PortalRecord* record);

struct PortalExports {
    void (*PortalInitialize)(u32 port);
    void (*PortalInitializeWithParams)(u32 one, u32 zero, const HostAddress* server, u32 port, const char16_t* game);
    void (*PortalStartCleanup)();
    void (*PortalDestroy)();
    void (*PortalRegisterNotify)(PortalCallback callback, u32 zero);
    u32  (*PortalLogin)(const char16_t* account, const char16_t* password, const char16_t* language);
    u32  (*PortalLoginSecondaryAuth)(const char16_t* code, u32 remember);
    const u8* (*PortalGetUserId)();     // 16 bytes
    void (*PortalListGameAccounts)(const char16_t* game);
    u32  (*PortalRequestGameToken)(const char16_t* game, const char16_t* account);
    void (*PortalCancelLogin)(u32 one);
    u32  (*PortalGetGameAccountList)(PortalAccounts* accounts);
};
