#pragma once
#include "Base/Crypt/Crypt.h"

#include <span>

// Keeps passwords and card data secret from everyone between the client and the servers. Digests have the format of
// CptHash.

void GcRandomBytes(u32 size, void* bytes);              // from the system's random number generator
u32  GcRandomWord();

// The auth server never receives the password of the player's account. It stores the digest of the name and the
// password. A proof shows that the client has the same digest. It is valid only for one pair of random numbers.
void GcPasswordDigest(const char16_t* accountName, const char16_t* password, u8 (&digest)[CptDigestSize]);
void GcPasswordProof(u32 clientValue, u32 serverNonce, const u8 (&digest)[CptDigestSize], u8 (&proof)[CptDigestSize]);
bool GcPasswordIsLongEnough(const char16_t* password);

// Encrypts "first:second" so that only the payment service can read it. Returns false if there is no payment key or the
// strings are too long.
constexpr u32 QrmSize = 256;
bool QrmEncrypt(u8 (&encrypted)[QrmSize], const char16_t* first, const char16_t* second);
bool QrmEncryptFor(const u8 (&modulus)[QrmSize], u8 (&encrypted)[QrmSize], const char16_t* first,
                   const char16_t* second);
