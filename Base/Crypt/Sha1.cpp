/*
 * Mixes whole 64-byte blocks into the five words of a SHA-1 state. Sha1Blocks hands all its blocks
 * either to Sha1BlocksFast, which uses the processor's SHA instructions, or to plain integer code.
 * Both leave the same state, so a long input may be split over several calls. Padding and the
 * message length are left to the caller.
 */
#include "Base/Crypt/Sha1.h"

#include <bit>
#include <cstring>
#ifdef __x86_64__
#include <cpuid.h>
#include <immintrin.h>
#endif

void Sha1BlocksPortable(u32 state[5], const u8* data, size_t blocks) {
    for (; blocks; --blocks, data += 64) {
        u32 w[80];
        for (u32 i = 0; i < 16; ++i) {
            // SHA-1 words are big-endian, and `data` may have any alignment. The bytes 01 02 03 04
            // load as 0x04030201 and are swapped to 0x01020304.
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

#ifdef __x86_64__
#define WITH_SHA [[gnu::target("sha,sse4.1")]]

// Five groups of four rounds, which share a mixing function and a constant.
template <u32 Part>
WITH_SHA static inline void Rounds(__m128i& abcd, __m128i& e, __m128i (&w)[4]) {
    // `w` is a ring of the last 16 schedule words. In part 1 with i = 0, group 5 replaces w[1],
    // computed from groups 1 to 4 in w[1], w[2], w[3] and w[0].
    auto group = [](u32 i) { return (Part * 5 + i) % 4; };
    for (u32 i = 0; i < 5; ++i) {
        __m128i& word = w[group(i)];
        if (Part * 5 + i >= 4)
            word = _mm_sha1msg2_epu32(_mm_xor_si128(_mm_sha1msg1_epu32(word, w[group(i + 1)]), w[group(i + 2)]),
                                      w[group(i + 3)]);
        // The very first group gets the real e. Later, `e` holds the abcd from four rounds ago,
        // whose a must still be rotated by 30, which sha1nexte does.
        __m128i sum = Part == 0 && i == 0 ? _mm_add_epi32(e, word) : _mm_sha1nexte_epu32(e, word);
        e = abcd;
        abcd = _mm_sha1rnds4_epu32(abcd, sum, Part);
    }
}

WITH_SHA static void Sha1BlocksFast(u32 state[5], const u8* data, size_t blocks) {
    const __m128i bigEndian = _mm_set_epi64x(0x0001020304050607, 0x08090A0B0C0D0E0F);
    // The SHA instructions expect a in the highest lane, so the order is reversed here and again
    // before storing.
    __m128i abcd = _mm_shuffle_epi32(_mm_loadu_si128(reinterpret_cast<const __m128i*>(state)), 0x1B);
    __m128i e = _mm_set_epi32(int(state[4]), 0, 0, 0);
    for (; blocks; --blocks, data += 64) {
        const __m128i startAbcd = abcd, startE = e;
        __m128i w[4];
        for (u32 i = 0; i < 4; ++i)
            w[i] = _mm_shuffle_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i*>(data) + i), bigEndian);
        Rounds<0>(abcd, e, w);
        Rounds<1>(abcd, e, w);
        Rounds<2>(abcd, e, w);
        Rounds<3>(abcd, e, w);
        // The last group left e unrotated, so this finishes it while adding the block's starting
        // value.
        e = _mm_sha1nexte_epu32(e, startE);
        abcd = _mm_add_epi32(abcd, startAbcd);
    }
    _mm_storeu_si128(reinterpret_cast<__m128i*>(state), _mm_shuffle_epi32(abcd, 0x1B));
    state[4] = u32(_mm_extract_epi32(e, 3));
}

static bool HasSha() {
    u32 a, b, c, d;
    return __get_cpuid_count(7, 0, &a, &b, &c, &d) && (b & bit_SHA) && __builtin_cpu_supports("sse4.1");
}
#endif

void Sha1Blocks(u32 state[5], const u8* data, size_t blocks) {
#ifdef __x86_64__
    static const bool fast = HasSha();
    if (fast)
        return Sha1BlocksFast(state, data, blocks);
#endif
    Sha1BlocksPortable(state, data, blocks);
}
