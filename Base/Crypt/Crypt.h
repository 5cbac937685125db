#pragma once
#include "Base/rtl/Array.h"
#include "Base/rtl/Handle.h"

// SHA-1. The digest is the five state words, least significant byte first: the standard digest with each group of four
// bytes reversed. This is how the servers compare digests. `flags` is 0.
constexpr u32 CptDigestSize = 20;
void CptHash(u32 flags, void* digest, u32 pieces, const u32* sizes, const void* const* data);
void CptHashBytes(u32 flags, void* digest, u32 size, const void* data);

// Cipher keys, to be closed with HandleClose. `kind` is 1, RC4. CptCrypt encrypts and decrypts; each call continues the
// key stream of the last one.
using HCryptKey = THandle<class CCryptKey>*;
constexpr u32 CptKeyRc4 = 1;
HCryptKey CptKeyCreate(u32 kind, u32 length, const void* key);
void CptCrypt(HCryptKey key, TArray<u8>& out, u32 length, const void* input);

// Derives a 20-byte key from data of any length.
void CptKeyDerive(u32 kind, u32 length, const void* data, TArray<u8>& out);
