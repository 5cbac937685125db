#include "Base/Crypt/Crypt.h"
#include "Base/Crypt/Rc4.h"

#include <bit>
#include <cstring>

// Updates the state of SHA-1 with blocks of 64 bytes. The single-letter names are the ones in the standard.
static void HashBlocks(u32 (&state)[5], const u8* data, size_t blockCount) {
    for (; blockCount; --blockCount, data += 64) {
        u32 w[80];
        for (u32 i = 0; i < 16; ++i) {
            std::memcpy(&w[i], data + 4 * i, 4);
            w[i] = __builtin_bswap32(w[i]);
        }
        for (u32 i = 16; i < 80; ++i)
            w[i] = std::rotl(w[i - 3] ^ w[i - 8] ^ w[i - 14] ^ w[i - 16], 1);

        u32 a = state[0], b = state[1], c = state[2], d = state[3], e = state[4];
        auto round = [&](u32 mixed, u32 constant, u32 word) {
            u32 next = std::rotl(a, 5) + mixed + e + constant + word;
            e = d;
            d = c;
            c = std::rotl(b, 30);
            b = a;
            a = next;
        };
        for (u32 i = 0; i < 20; ++i)
            round((b & c) | (~b & d), 0x5A827999, w[i]);
        for (u32 i = 20; i < 40; ++i)
            round(b ^ c ^ d, 0x6ED9EBA1, w[i]);
        for (u32 i = 40; i < 60; ++i)
            round((b & c) | (b & d) | (c & d), 0x8F1BBCDC, w[i]);
        for (u32 i = 60; i < 80; ++i)
            round(b ^ c ^ d, 0xCA62C1D6, w[i]);
        state[0] += a;
        state[1] += b;
        state[2] += c;
        state[3] += d;
        state[4] += e;
    }
}

void CptHash(u32 flags, void* digest, u32 pieceCount, const u32* sizes, const void* const* data) {
    ASSERT(flags == 0 && digest);
    u32 state[5] = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0};
    u8 block[64];               // data that doesn't fill a block yet
    u64 totalSize = 0;
    for (u32 i = 0; i < pieceCount; ++i) {
        auto bytes = static_cast<const u8*>(data[i]);
        size_t size = sizes[i];
        ASSERT(bytes || !size);
        if (!size)
            continue;
        u32 bufferedSize = totalSize % 64;
        totalSize += size;

        // Complete the block that an earlier piece has begun.
        if (bufferedSize) {
            size_t addedSize = std::min<size_t>(64 - bufferedSize, size);
            std::memcpy(block + bufferedSize, bytes, addedSize);
            if (bufferedSize + addedSize < 64)
                continue;
            HashBlocks(state, block, 1);
            bytes += addedSize;
            size -= addedSize;
        }

        HashBlocks(state, bytes, size / 64);
        if (size % 64)
            std::memcpy(block, bytes + size / 64 * 64, size % 64);
    }

    // The data is followed by a 1 bit, zeros, and the number of data bits at the end of the last block.
    u32 bufferedSize = totalSize % 64;
    u8 lastBlocks[128] = {};
    std::memcpy(lastBlocks, block, bufferedSize);
    lastBlocks[bufferedSize] = 0x80;
    u32 lastBlocksSize = bufferedSize < 56 ? 64 : 128;
    u64 bitCount = __builtin_bswap64(totalSize * 8);
    std::memcpy(lastBlocks + lastBlocksSize - 8, &bitCount, 8);
    HashBlocks(state, lastBlocks, lastBlocksSize / 64);
    std::memcpy(digest, state, CptDigestSize);      // without reversing the bytes of each value, as the header says
}

void CptHashBytes(u32 flags, void* digest, u32 size, const void* data) {
    CptHash(flags, digest, 1, &size, &data);
}

class CCryptKey final : public CRefObject {
public:
    CCryptKey(const void* key, u32 length) : cipher(key, length) {}
    Rc4 cipher;
};

static constexpr u32 ACCESS_KEY = HandleKey("cryp");

HCryptKey CptKeyCreate(u32 kind, u32 length, const void* key) {
    ASSERT(kind == CptKeyRc4);
    return HandleCreate(new CCryptKey(key, length), "HCryptKey", ACCESS_KEY);
}

void CptCrypt(HCryptKey key, TArray<u8>& output, u32 length, const void* input) {
    CCryptKey* object = HandleGet(key, ACCESS_KEY);
    ASSERT(object && (input || !length));
    output.SetCount(length);
    object->cipher.Apply(output.Data(), input, length);
}

void CptKeyDerive(u32 kind, u32 length, const void* data, TArray<u8>& key) {
    ASSERT(kind == CptKeyRc4 && length && data);
    auto bytes = static_cast<const u8*>(data);
    // Short data is repeated, and the bytes after the first 20 are combined with the others.
    u8 folded[20];
    for (u32 i = 0; i < 20; ++i)
        folded[i] = bytes[i % length];
    for (u32 i = 20; i < length; ++i)
        folded[i % 20] ^= bytes[i];

    // Mix the result. The constants are the fractional parts of the square roots of the first eight primes. Don't
    // change them: the tools that encrypt data for the client use the same ones.
    u32 w[5];
    std::memcpy(w, folded, 20);
    w[0] += std::rotl(w[4], 5) + (w[1] ^ w[2] ^ w[3]) + 0x6A09E667;
    w[1] += std::rotl(w[0], 7) + (w[2] ^ 0xBB67AE85);
    w[2] += std::rotl(w[1], 11) + (w[3] ^ 0x3C6EF372);
    w[3] += std::rotl(w[2], 13) + (w[4] ^ 0xA54FF53A);
    w[4] += std::rotl(w[3], 17) + (w[0] ^ 0x510E527F);
    w[0] ^= std::rotl(w[4], 19) + 0x9B05688C;
    w[1] ^= std::rotl(w[0], 23) + 0x1F83D9AB;
    w[2] ^= std::rotl(w[1], 29) + 0x5BE0CD19;
    key.SetCount(sizeof w);
    std::memcpy(key.Data(), w, sizeof w);
}
