#pragma once
#include "Base/rtl/Types.h"

// The settings that differ between one set of servers and another. The built-in values are those of the practice
// servers. The settings store can override them; the user's values take priority over the machine's. None of them is
// secret.

enum class Deploy : u32 {
    ServerDomain, ServerTopLevel,       // the last two parts of every server's host name
    UpdateKey,         // the public key for signatures of downloaded programs; empty: none is accepted
    ExchangeBlock,     // 136 bytes for the key exchange with the auth and game servers
    MixConstants,      // ten numbers that the keys of the session ciphers are mixed with
    PaymentKey,
    WebScheme,         // of the pages that the program opens
    WebHost,
    PhoneHost,         // of the pages about paying by phone; empty: no links to them
    MailRelay,         // for crash reports; empty: none is mailed
    FirstRetailer,     // web addresses, without a path, of shops that sell two of the offers; empty: no link
    SecondRetailer,
    Count,
};

// The settings store is only read at the first call.
const char16_t* DeployGet(Deploy value);
bool DeployIsSetting(const char16_t* name);     // whether a setting has this name in the settings store
bool DeployGetBytes(Deploy value, void* out, u32 size);     // false unless the value is `size` bytes in hexadecimal
