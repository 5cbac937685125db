#pragma once
#include "Base/rtl/Types.h"

// Signatures of downloaded programs and libraries, which are called images here. A signed image ends with a trailer:
//
//      0  Ed25519 signature (64 bytes)
//     64  release number, which increases with every published program or library, even one that returns to an older
//         build. A client accepts nothing older than what it has: otherwise an attacker on the network could install a
//         program with known vulnerabilities.
//     68  "TvS2"
//
// The signature covers the bytes before the trailer, the release, the program's build number (0 for a library) and the
// tag.

constexpr u32 CptPublicKeySize = 32;
constexpr u32 CptSecretKeySize = 64;
constexpr u32 CptSignatureSize = 72;            // bytes that a signature adds to the image

// Returns the size of the image without its signature if the signature is valid for the key, else 0. Downloaded code
// must not be run, loaded or written as a program before it has passed this check. `build` is null for everything
// except an update. `publicKey` is the value of the setting UpdateKey, 64 hexadecimal digits. If it is empty, missing
// or malformed, no signature is valid.
u32 CptVerifyImage(const void* image, u32 size, const u32* build, const char16_t* publicKey, u32& release);

// For publishers: writes the CptSignatureSize bytes to append to the image.
void CptSignImage(const void* image, u32 size, const u32* build, u32 release, const u8 secretKey[CptSecretKeySize],
                  u8 signature[CptSignatureSize]);
void CptSignKeyFromSeed(const u8 seed[32], u8 publicKey[CptPublicKeySize], u8 secretKey[CptSecretKeySize]);
