#pragma once
#include "Host/HostNet.h"

// What the client and the portal's login library know of each other: twelve exported functions with C linkage and the
// names below, and one callback. Texts are UTF-16.

constexpr char16_t PortalGameCode[] = u"tv1";

struct PortalAccounts {
    const char16_t* const* names;
    u32 count;
};

enum class PortalNote : u32 {
    Login = 0,                          // the answer to PortalLogin and PortalLoginSecondaryAuth
    SecondaryAuth = 1,                  // value: what the player has to give
    Token = 2,                          // the answer to PortalRequestGameToken
    Accounts = 4,                       // the answer to PortalListGameAccounts
    Quiet = 6,
};
struct PortalRecord {
    u16 status[4];                      // the first is 0 for success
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
    u32  (*PortalGetGameAccountList)(PortalAccounts* out);
};
