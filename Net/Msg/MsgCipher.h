#pragma once
#include "Base/Crypt/BigNum.h"
#include "Base/Crypt/Rc4.h"

#include <span>

// How a connection agrees on its key, and the cipher that uses it. The numbers belong to the deployment.
//
// Each end raises a common generator to a secret power and sends the result; the other's result raised to the own
// secret gives both the same number. The server's result is known beforehand. The key is that number's low 20 bytes XOR
// the 20 that the server answers with.

constexpr u32 MsgExchangeSize = 136;
struct MsgExchange {                    // little-endian
    u32 version;                        // 1
    u32 generator;
    u8  prime[64];
    u8  server[64];                     // the server's public value
};
static_assert(sizeof(MsgExchange) == MsgExchangeSize);
const MsgExchange* MsgGetKeyExchangeParams();       // null when the setting is no such block

// The plain records before the first message: u8 type, u8 length of the whole record, then
enum class MsgKeyRecord : u8 {
    Client = 0,                         // the client's public value, little-endian
    Server = 1,                         // 20 bytes
    Refusal = 2,                        // u32 reason
};

// The number that both ends share, from a secret of any length, and what to send for it.
void MsgDhCompute(const MsgExchange& exchange, std::span<const u8> secret, BigNum& shared, BigNum& own);

// The key, of at most 20 bytes, is mixed with the deployment's constants before it starts the cipher.
void MsgCipherInit(Rc4& cipher, std::span<const u8> key);
