/*
 * Calculates the client's side of the key exchange and starts the cipher with the resulting key.
 * The parameters and mixing constants are read from the deployment once and then reused.
 */
#include "Net/Msg/MsgCipher.h"

#include "Base/Platform/Deploy.h"
#include "Base/rtl/Str.h"

#include <array>
#include <bit>
#include <cstring>

static constexpr u32 EXCHANGE_VERSION = 1;
static constexpr u32 KEY_SIZE = 20;

const MsgExchange* MsgGetKeyExchangeParams() {
    // If the setting can't be read, the block stays zeroed. Its version is then 0 rather than 1,
    // so every call returns null.
    static const auto exchange = [] {
        MsgExchange value;
        return DeployGetBytes(Deploy::ExchangeBlock, &value, sizeof value) ? value : MsgExchange{};
    }();
    return exchange.version == EXCHANGE_VERSION ? &exchange : nullptr;
}

void MsgDhCompute(const MsgExchange& exchange, std::span<const u8> secret, BigNum& shared, BigNum& publicValue) {
    // As many bits as the prime has: 64 * 8.
    constexpr u32 exponentBits = 512;
    const BigNum prime(sizeof exchange.prime, exchange.prime);
    const BigNum server(sizeof exchange.server, exchange.server);
    BigNum seed(u32(secret.size()), secret.data()), exponent;
    exponent.Random(exponentBits, seed);
    shared.ModExp(server, exponent, prime);
    publicValue.ModExp(BigNum(exchange.generator), exponent, prime);
}

// Mixes the key with the deployment's constants. The server does exactly the same, so don't change this.
static void MixKey(u32 (&key)[KEY_SIZE / 4], const std::array<u32, 10>& constants) {
    const u32 a = key[0] - constants[0];
    const u32 b = key[1] + std::rotl(a, 5) + constants[1];
    const u32 c = ((a & constants[2]) ^ constants[3]) + std::rotl(b, 5) + key[2] - constants[4];
    const u32 d = (b ^ c ^ constants[3]) + key[3] + std::rotl(a, 30) - constants[5];
    // The steps above need the old key words, so the key changes only from here on. key[4] comes
    // last because the line before it reads its old value. All sums wrap at 32 bits.
    key[0] += constants[6];
    key[1] -= constants[7];
    key[2] += c;
    key[3] += (c ^ constants[8]) + key[4] + std::rotl(d, 5) + b + constants[9];
    key[4] += d;
}

void MsgCipherInit(Rc4& cipher, std::span<const u8> key) {
    static const auto constants = [] {
        std::array<u32, 10> values = {};
        const char16_t* text = DeployGet(Deploy::MixConstants);
        for (u32& value : values)
            value = StrParseUintW(text, &text, 0);
        return values;
    }();

    ASSERT(key.size() <= KEY_SIZE);
    // A shorter key is padded with zeros: 16 bytes leave the fifth word 0. The cipher still gets
    // all 20 bytes.
    u32 mixedKey[KEY_SIZE / 4] = {};
    std::memcpy(mixedKey, key.data(), key.size());
    MixKey(mixedKey, constants);
    cipher.Start(mixedKey, sizeof mixedKey);
    // An ordinary memset could be optimised away here, as the array is not read again.
    explicit_bzero(mixedKey, sizeof mixedKey);
}
