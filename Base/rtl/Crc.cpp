#include "Base/rtl/Crc.h"

#include <array>
#include <cstring>
#ifdef __x86_64__
#include <immintrin.h>
#endif

namespace {

// A checksum is the remainder of the data, taken as a polynomial, divided by this one; the lowest bit is the highest
// power.
constexpr u32 POLYNOMIAL = 0xEDB88320;
constexpr u32 TimesX(u32 remainder) { return remainder >> 1 ^ (remainder & 1 ? POLYNOMIAL : 0); }

// TABLES[k][b]: what byte b does to the checksum when k more bytes follow it in the same step.
constexpr auto TABLES = [] {
    std::array<std::array<u32, 256>, 8> tables{};
    for (u32 b = 0; b < 256; ++b) {
        u32 crc = b;
        for (int bit = 0; bit < 8; ++bit)
            crc = TimesX(crc);
        tables[0][b] = crc;
    }
    for (u32 k = 1; k < 8; ++k)
        for (u32 b = 0; b < 256; ++b)
            tables[k][b] = tables[k - 1][b] >> 8 ^ tables[0][tables[k - 1][b] & 0xFF];
    return tables;
}();

u32 Continue(u32 crc, const u8* at, size_t size) {
    for (; size >= 8; at += 8, size -= 8) {
        u32 low, high;
        std::memcpy(&low, at, 4);
        std::memcpy(&high, at + 4, 4);
        low ^= crc;
        crc = TABLES[7][low & 0xFF] ^ TABLES[6][low >> 8 & 0xFF] ^ TABLES[5][low >> 16 & 0xFF] ^ TABLES[4][low >> 24] ^
              TABLES[3][high & 0xFF] ^ TABLES[2][high >> 8 & 0xFF] ^ TABLES[1][high >> 16 & 0xFF] ^
              TABLES[0][high >> 24];
    }
    for (; size > 0; ++at, --size)
        crc = TABLES[0][(crc ^ *at) & 0xFF] ^ crc >> 8;
    return crc;
}

#ifdef __x86_64__
#define WITH_CLMUL [[gnu::target("pclmul,sse4.1")]]

// What a block of 128 bits is multiplied with, one factor for each half, to stand this many bits further on in the data
// without a change of the remainder.
constexpr std::array<u64, 2> FoldingFactors(u32 bits) {
    auto power = [](u32 exponent) {
        u32 remainder = 0x80000000;
        while (exponent--)
            remainder = TimesX(remainder);
        return u64(remainder) << 1;
    };
    return {power(bits + 32), power(bits - 32)};
}

inline __m128i Load(const void* from) { return _mm_loadu_si128(static_cast<const __m128i*>(from)); }

WITH_CLMUL inline __m128i Fold(__m128i block, __m128i factors, __m128i next) {
    __m128i low = _mm_clmulepi64_si128(block, factors, 0x00);
    __m128i high = _mm_clmulepi64_si128(block, factors, 0x11);
    return _mm_xor_si128(_mm_xor_si128(low, high), next);
}

constexpr u32 LANES = 8;                // blocks that are folded side by side

// The same for two blocks in one register.
#define WITH_WIDE_CLMUL [[gnu::target("vpclmulqdq,avx2")]]
WITH_WIDE_CLMUL size_t FoldWide(__m128i* lanes, const u8* at, size_t size, const u64* factors) {
    const size_t start = size;
    const __m256i wideFactors = _mm256_broadcastsi128_si256(Load(factors));
    __m256i blocks[LANES / 2];
    std::memcpy(blocks, lanes, sizeof blocks);
    for (; size >= sizeof blocks; at += sizeof blocks, size -= sizeof blocks)
        for (u32 i = 0; i < LANES / 2; ++i) {
            __m256i low = _mm256_clmulepi64_epi128(blocks[i], wideFactors, 0x00);
            __m256i high = _mm256_clmulepi64_epi128(blocks[i], wideFactors, 0x11);
            __m256i next = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(at) + i);
            blocks[i] = _mm256_xor_si256(_mm256_xor_si256(low, high), next);
        }
    std::memcpy(lanes, blocks, sizeof blocks);
    return start - size;
}

// The data is folded until a single block is left that has the same remainder.
WITH_CLMUL u32 ContinueFast(u32 crc, const u8* at, size_t size) {
    static constexpr auto byLanes = FoldingFactors(LANES * 128), byOne = FoldingFactors(128);
    __m128i blocks[LANES];
    for (u32 i = 0; i < LANES; ++i)
        blocks[i] = Load(at + 16 * i);
    blocks[0] = _mm_xor_si128(blocks[0], _mm_cvtsi32_si128(int(crc)));
    at += sizeof blocks;
    size -= sizeof blocks;
    static const bool wide = __builtin_cpu_supports("vpclmulqdq") && __builtin_cpu_supports("avx2");
    const size_t folded = wide ? FoldWide(blocks, at, size, byLanes.data()) : 0;
    at += folded;
    size -= folded;
    for (const __m128i factors = Load(byLanes.data()); size >= sizeof blocks;
         at += sizeof blocks, size -= sizeof blocks)
        for (u32 i = 0; i < LANES; ++i)
            blocks[i] = Fold(blocks[i], factors, Load(at + 16 * i));
    const __m128i factors = Load(byOne.data());
    __m128i block = blocks[0];
    for (u32 i = 1; i < LANES; ++i)
        block = Fold(block, factors, blocks[i]);
    for (; size >= 16; at += 16, size -= 16)
        block = Fold(block, factors, Load(at));
    u8 last[16];
    _mm_storeu_si128(reinterpret_cast<__m128i*>(last), block);
    return Continue(Continue(0, last, sizeof last), at, size);
}
#endif

}

u32 Crc32(u32 previous, const void* data, size_t size) {
    ASSERT(data != nullptr || size == 0);
    const u8* at = static_cast<const u8*>(data);
#ifdef __x86_64__
    static const bool fast = __builtin_cpu_supports("pclmul") && __builtin_cpu_supports("sse4.1");
    if (fast && size >= LANES * sizeof(__m128i))
        return ~ContinueFast(~previous, at, size);
#endif
    return ~Continue(~previous, at, size);
}
