/*
 * Makes and checks the signature and trailer at the end of an image, using libsodium. CptSignImage
 * and CptVerifyImage both get their message from MakeSignedMessage, so a change there invalidates
 * existing signatures.
 */
#include "Base/Crypt/Signature.h"
#include "Base/rtl/Str.h"

#include <cstring>
#include <sodium.h>
#include <vector>

static_assert(CptPublicKeySize == crypto_sign_PUBLICKEYBYTES && CptSecretKeySize == crypto_sign_SECRETKEYBYTES);

// Follows the signature at the end of a signed program or library.
struct Trailer {
    u32 release, tag;
};
static_assert(CptSignatureSize == crypto_sign_BYTES + sizeof(Trailer));

static constexpr u32 TAG = 'T' | 'v' << 8 | 'S' << 16 | '2' << 24;

// Returns what the signature covers. `build` is null for a library.
static std::vector<u8> MakeSignedMessage(const void* image, u32 size, u32 release, const u32* build) {
    auto bytes = static_cast<const u8*>(image);
    std::vector<u8> message(bytes, bytes + size);
    // The words are written byte by byte, lowest first, so release 0x0102 becomes 02 01 00 00 on
    // any processor.
    for (const u32 word : {release, build ? *build : 0, TAG})
        for (u32 i = 0; i < 4; ++i)
            message.push_back(u8(word >> 8 * i));
    return message;
}

// Reads a public key from hexadecimal digits. Returns false if the text isn't one.
static bool ParseKey(const char16_t* text, u8 key[CptPublicKeySize]) {
    std::string hex = text ? StrToUtf8(text) : "";
    size_t length = 0;
    // The size is checked before decoding, so a shorter text can't leave part of `key` unset. Null
    // text counts as empty and fails here too.
    return hex.size() == 2 * CptPublicKeySize &&
        sodium_hex2bin(key, CptPublicKeySize, hex.data(), hex.size(), nullptr, &length, nullptr) == 0 &&
        length == CptPublicKeySize;
}

u32 CptVerifyImage(const void* image, u32 size, const u32* build, const char16_t* publicKey, u32& release) {
    u8 key[CptPublicKeySize];
    // Refusing sizes up to 72 keeps the subtraction below from wrapping. A size of 73 leaves an
    // image of one byte.
    if (!image || size <= CptSignatureSize || !ParseKey(publicKey, key))
        return 0;

    // The image is followed by the signature and the trailer.
    u32 imageSize = size - CptSignatureSize;
    const u8* signature = static_cast<const u8*>(image) + imageSize;
    Trailer trailer;
    // The image can have any length, so the trailer may be unaligned and has to be copied out.
    std::memcpy(&trailer, signature + crypto_sign_BYTES, sizeof trailer);
    if (trailer.tag != TAG)
        return 0;
    std::vector<u8> message = MakeSignedMessage(image, imageSize, trailer.release, build);
    if (crypto_sign_verify_detached(signature, message.data(), message.size(), key) != 0)
        return 0;
    // `release` is written only on success; after a failure the caller's value is unchanged.
    release = trailer.release;
    return imageSize;
}

void CptSignImage(const void* image, u32 size, const u32* build, u32 release,
                  const u8 secretKey[CptSecretKeySize], u8 signature[CptSignatureSize]) {
    std::vector<u8> message = MakeSignedMessage(image, size, release, build);
    const int result = crypto_sign_detached(signature, nullptr, message.data(), message.size(), secretKey);
    ASSERT(result == 0);
    // The verifier needs the release from here to rebuild the signed message.
    const Trailer trailer = {release, TAG};
    std::memcpy(signature + crypto_sign_BYTES, &trailer, sizeof trailer);
}

void CptSignKeyFromSeed(const u8 seed[32], u8 publicKey[CptPublicKeySize], u8 secretKey[CptSecretKeySize]) {
    const int result = crypto_sign_seed_keypair(publicKey, secretKey, seed);
    ASSERT(result == 0);
}
