#pragma once
#include "Base/rtl/Array.h"
#include "Base/rtl/Handle.h"

// SHA-1. CptHash treats several pieces of data as one. The digest consists of the five state values, least significant
// byte first: it is the standard digest with each group of four bytes reversed. The servers compare digests in this
// form. `flags` is 0.
constexpr u32 CptDigestSize = 20;
void CptHash(u32 flags, void* digest, u32 pieceCount, const u32* sizes, const void* const* data);
void CptHashBytes(u32 flags, void* digest, u32 size, const void* data);

// Cipher keys, which have to be closed with HandleClose. `kind` is CptKeyRc4. CptCrypt encrypts and decrypts. Each call
// continues the key stream of the last one.
using HCryptKey = THandle<class CCryptKey>*;
constexpr u32 CptKeyRc4 = 1;
HCryptKey CptKeyCreate(u32 kind, u32 length, const void* key);
void CptCrypt(HCryptKey key, TArray<u8>& output, u32 length, const void* input);

// Derives a 20-byte key from data of any length.
void CptKeyDerive(u32 kind, u32 length, const void* data, TArray<u8>& key);
