#pragma once
#include "Base/rtl/Types.h"

// What differs between one set of servers and another. The built-in values are those of the practice servers; the
// settings store can hold others, the user's before the machine's. None of them is a secret.

enum class Deploy : u32 {
    ServerDomain,      // the last two words of every server's name
    ServerTopLevel,
    UpdateKey,         // the public key that downloaded programs are signed for; empty: none is run
    ExchangeBlock,     // 136 bytes for the key exchange with the auth and game servers
    MixConstants,      // ten numbers
    PaymentKey,
    WebScheme,         // of the pages that the program opens
    WebHost,
    PhoneHost,         // of the pages about paying by phone; empty: no links to them
    MailRelay,         // for crash reports; empty: none is mailed
    FirstRetailer,     // web addresses, without a path, of those who sell two of the offers; empty: no link
    SecondRetailer,
    Count,
};

// Read once.
const char16_t* DeployGet(Deploy value);
bool DeployHas(const char16_t* name);           // one of the values above; they stand beside the install record
bool DeployGetBytes(Deploy value, void* out, u32 size);     // exactly so many, written in hexadecimal
