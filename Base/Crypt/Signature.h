#pragma once
#include "Base/rtl/Types.h"

// Signatures of downloaded programs. A signed image ends with the 64 bytes of an Ed25519 signature and the tag
// "TvSg"; signed are the bytes before them and, for an update of the program, its build number as four bytes.

constexpr u32 CptPublicKeySize = 32;
constexpr u32 CptSecretKeySize = 64;
constexpr u32 CptSignatureSize = 68;            // what a signature adds to the image

// The size of the image without its signature when that is good for the key, else 0. Nothing that was
// downloaded may be run, loaded or written as a program before this says yes.
// build is null for everything but an update. publicKey is the setting's text, 64 hexadecimal digits;
// an empty, missing or malformed one is good for nothing.
u32 CptVerifyImage(const void* image, u32 size, const u32* build, const char16_t* publicKey);

// For those who publish images: writes the CptSignatureSize bytes that belong behind the image.
void CptSignImage(const void* image, u32 size, const u32* build, const u8 secretKey[CptSecretKeySize],
                  u8 out[CptSignatureSize]);
void CptSignKeyFromSeed(const u8 seed[32], u8 publicKey[CptPublicKeySize], u8 secretKey[CptSecretKeySize]);
