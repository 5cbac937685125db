#pragma once
#include "Base/Crypt/BigNum.h"
#include "Base/Crypt/Rc4.h"

#include <span>

// The key exchange of a connection (Diffie-Hellman) and its cipher (RC4). The generator, the prime and the cipher's
// constants come from the deployment's settings.
//
// Each end raises a common generator to a secret power and sends the result, its public value. By raising the other
// end's public value to its own secret power, both get the same number. The server's public value is already in the
// settings. The key is the low 20 bytes of the common number XOR the 20 bytes that the server answers with.

constexpr u32 MsgExchangeSize = 136;
struct MsgExchange {                    // little-endian
    u32 version;                        // 1
    u32 generator;
    u8  prime[64];
    u8  server[64];                     // the server's public value
};
static_assert(sizeof(MsgExchange) == MsgExchangeSize);
const MsgExchange* MsgGetKeyExchangeParams();       // null if the setting is missing or invalid

// The key exchange consists of unencrypted records: u8 type, u8 length of the whole record, and the data listed here.
enum class MsgKeyRecord : u8 {
    Client = 0,                         // the client's public value, little-endian
    Server = 1,                         // 20 bytes
    Refusal = 2,                        // u32 reason
};

// Derives the client's exponent from `secret`, which can have any length. Calculates the client's public value, and the
// number that only the two ends can calculate.
void MsgDhCompute(const MsgExchange& exchange, std::span<const u8> secret, BigNum& shared, BigNum& publicValue);

// Initialises the cipher with a key of at most 20 bytes, which is first mixed with deployment-specific constants.
void MsgCipherInit(Rc4& cipher, std::span<const u8> key);
