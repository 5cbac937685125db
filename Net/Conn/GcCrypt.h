#pragma once
#include "Base/Crypt/Crypt.h"

#include <span>

// What passwords and card data become before they leave the client. Digests are in the form of CptHash.

void GcRandomBytes(u32 size, void* out);                // from the system
u32  GcRandomWord();

// Passwords never travel. The server keeps the digest of name and password; the proof shows that the client has it too,
// and is good for one pair of random numbers.
void GcPasswordDigest(const char16_t* accountName, const char16_t* password, u8 (&out)[CptDigestSize]);
void GcPasswordProof(u32 clientValue, u32 serverNonce, const u8 (&digest)[CptDigestSize], u8 (&out)[CptDigestSize]);
bool GcPasswordIsLongEnough(const char16_t* password);

// "first:second", readable by the payment service alone. False without a payment key or when the texts are too long.
constexpr u32 QrmSize = 256;
bool QrmEncrypt(u8 (&out)[QrmSize], const char16_t* first, const char16_t* second);
bool QrmEncryptFor(const u8 (&modulus)[QrmSize], u8 (&out)[QrmSize], const char16_t* first, const char16_t* second);
