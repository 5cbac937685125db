#include "Base/Crypt/Signature.h"
#include "Base/rtl/Str.h"

#include <cstring>
#include <sodium.h>
#include <vector>

static_assert(CptPublicKeySize == crypto_sign_PUBLICKEYBYTES && CptSecretKeySize == crypto_sign_SECRETKEYBYTES);
static_assert(CptSignatureSize == crypto_sign_BYTES + 4);

static constexpr char Tag[4] = {'T', 'v', 'S', 'g'};

static std::vector<u8> Message(const void* image, u32 size, const u32* build) {
    auto bytes = static_cast<const u8*>(image);
    std::vector<u8> message(bytes, bytes + size);
    for (u32 i = 0; build && i < 4; ++i)
        message.push_back(u8(*build >> 8 * i));
    return message;
}

static bool ParseKey(const char16_t* text, u8 key[CptPublicKeySize]) {
    std::string hex = text ? StrToUtf8(text) : "";
    size_t length = 0;
    return hex.size() == 2 * CptPublicKeySize &&
        sodium_hex2bin(key, CptPublicKeySize, hex.data(), hex.size(), nullptr, &length, nullptr) == 0 &&
        length == CptPublicKeySize;
}

u32 CptVerifyImage(const void* image, u32 size, const u32* build, const char16_t* publicKey) {
    u8 key[CptPublicKeySize];
    if (!image || size <= CptSignatureSize || !ParseKey(publicKey, key))
        return 0;
    u32 imageSize = size - CptSignatureSize;
    const u8* signature = static_cast<const u8*>(image) + imageSize;
    if (std::memcmp(signature + crypto_sign_BYTES, Tag, sizeof Tag) != 0)
        return 0;
    std::vector<u8> message = Message(image, imageSize, build);
    return crypto_sign_verify_detached(signature, message.data(), message.size(), key) == 0 ? imageSize : 0;
}

void CptSignImage(const void* image, u32 size, const u32* build, const u8 secretKey[CptSecretKeySize],
                  u8 out[CptSignatureSize]) {
    std::vector<u8> message = Message(image, size, build);
    ASSERT(crypto_sign_detached(out, nullptr, message.data(), message.size(), secretKey) == 0);
    std::memcpy(out + crypto_sign_BYTES, Tag, sizeof Tag);
}

void CptSignKeyFromSeed(const u8 seed[32], u8 publicKey[CptPublicKeySize], u8 secretKey[CptSecretKeySize]) {
    ASSERT(crypto_sign_seed_keypair(publicKey, secretKey, seed) == 0);
}
