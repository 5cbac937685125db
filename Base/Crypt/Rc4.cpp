/*
 * Shuffles a 256-byte permutation with the key in Start, then draws a key stream from it in Apply
 * and XORs that with the data, so encrypting and decrypting are the same operation.
 */
#include "Base/Crypt/Rc4.h"

#include <utility>

void Rc4::Start(const void* key, u32 length) {
    ASSERT(key && length);
    auto bytes = static_cast<const u8*>(key);
    m_i = m_j = 0;
    for (u32 i = 0; i < 256; ++i)
        m_state[i] = u8(i);
    u8 j = 0;
    for (u32 i = 0; i < 256; ++i) {
        // Short keys repeat: with 5 bytes, step 7 uses bytes[2]. Key bytes after the first 256
        // have no effect.
        j = u8(j + m_state[i] + bytes[i % length]);
        std::swap(m_state[i], m_state[j]);
    }
}

void Rc4::Apply(void* output, const void* input, size_t size) {
    auto outputBytes = static_cast<u8*>(output);
    auto inputBytes = static_cast<const u8*>(input);
    u8 i = m_i, j = m_j;
    for (size_t index = 0; index < size; ++index) {
        // The u8 index wraps from 255 to 0.
        u8 a = m_state[++i];
        j = u8(j + a);
        u8 b = m_state[j];
        m_state[i] = b;
        m_state[j] = a;
        outputBytes[index] = inputBytes[index] ^ m_state[u8(a + b)];
    }
    // Without storing both indices, data split over several calls would give different bytes than
    // one call.
    m_i = i;
    m_j = j;
}
