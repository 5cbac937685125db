#include "Net/Msg/MsgCipher.h"

#include "Base/Platform/Deploy.h"
#include "Base/rtl/Str.h"

#include <array>
#include <bit>
#include <cstring>

static constexpr u32 EXCHANGE_VERSION = 1;
static constexpr u32 KEY_SIZE = 20;

const MsgExchange* MsgGetKeyExchangeParams() {
    static const auto exchange = [] {
        MsgExchange value;
        return DeployGetBytes(Deploy::ExchangeBlock, &value, sizeof value) ? value : MsgExchange{};
    }();
    return exchange.version == EXCHANGE_VERSION ? &exchange : nullptr;
}

void MsgDhCompute(const MsgExchange& exchange, std::span<const u8> secret, BigNum& shared, BigNum& publicValue) {
    constexpr u32 exponentBits = 512;
    const BigNum prime(sizeof exchange.prime, exchange.prime);
    const BigNum server(sizeof exchange.server, exchange.server);
    BigNum seed(u32(secret.size()), secret.data()), exponent;
    exponent.Random(exponentBits, seed);
    shared.ModExp(server, exponent, prime);
    publicValue.ModExp(BigNum(exchange.generator), exponent, prime);
}

void MsgCipherInit(Rc4& cipher, std::span<const u8> key) {
    static const auto k = [] {                  // the deployment's constants, counted from 1
        std::array<u32, 11> constants = {};
        const char16_t* text = DeployGet(Deploy::MixConstants);
        for (u32 i = 1; i <= 10; ++i)
            constants[i] = StrParseUintW(text, &text, 0);
        return constants;
    }();

    ASSERT(key.size() <= KEY_SIZE);
    u32 w[KEY_SIZE / 4] = {};
    std::memcpy(w, key.data(), key.size());

    // Mix the key with the constants.
    const u32 a = w[0] - k[1];
    const u32 b = w[1] + std::rotl(a, 5) + k[2];
    const u32 c = ((a & k[3]) ^ k[4]) + std::rotl(b, 5) + w[2] - k[5];
    const u32 d = (b ^ c ^ k[4]) + w[3] + std::rotl(a, 30) - k[6];
    w[0] += k[7];
    w[1] -= k[8];
    w[2] += c;
    w[3] += (c ^ k[9]) + w[4] + std::rotl(d, 5) + b + k[10];
    w[4] += d;
    cipher.Start(w, sizeof w);
    explicit_bzero(w, sizeof w);
}
