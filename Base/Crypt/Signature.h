#pragma once
#include "Base/rtl/Types.h"

// Signatures of downloaded programs. A signed image ends with a trailer:
//
//      0  the 64 bytes of an Ed25519 signature
//     64  the number of the release, which grows with every program or library that is published, also with one that goes
//         back to an older build. A client takes nothing that was released before what it already has, or else whoever
//         sits on the line could bring back a program with known faults.
//     68  "TvS2"
//
// Signed are the bytes before the trailer, the release, the program's build number (0 for a library), and the tag.

constexpr u32 CptPublicKeySize = 32;
constexpr u32 CptSecretKeySize = 64;
constexpr u32 CptSignatureSize = 72;            // what a signature adds to the image

// The size of the image without its signature when that is good for the key, else 0. Nothing that was
// downloaded may be run, loaded or written as a program before this says yes.
// build is null for everything but an update. publicKey is the setting's text, 64 hexadecimal digits;
// an empty, missing or malformed one is good for nothing.
u32 CptVerifyImage(const void* image, u32 size, const u32* build, const char16_t* publicKey, u32& release);

// For those who publish images: writes the CptSignatureSize bytes that belong behind the image.
void CptSignImage(const void* image, u32 size, const u32* build, u32 release, const u8 secretKey[CptSecretKeySize],
                  u8 out[CptSignatureSize]);
void CptSignKeyFromSeed(const u8 seed[32], u8 publicKey[CptPublicKeySize], u8 secretKey[CptSecretKeySize]);
