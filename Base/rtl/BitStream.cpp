#include "Base/rtl/BitStream.h"

u32 BitReader::Read(u32 bits) {
    ASSERT(bits <= 32);
    while (m_bits < bits) {
        if (m_current == m_end) {
            m_overflow = true;
            m_bits = bits;
            break;
        }
        m_buffer |= u64(*m_current++) << m_bits;
        m_bits += 8;
    }
    u32 value = u32(m_buffer & ((u64(1) << bits) - 1));
    m_buffer >>= bits;
    m_bits -= bits;
    return value;
}

void BitWriter::Write(u32 bits, u32 value) {
    ASSERT(bits <= 32);
    ASSERT(bits == 32 || value >> bits == 0);
    m_buffer |= u64(value) << m_bits;
    for (m_bits += bits; m_bits >= 8; m_bits -= 8, m_buffer >>= 8)
        m_output.Add(u8(m_buffer));
}

void BitWriter::Flush() {
    if (m_bits > 0)
        m_output.Add(u8(m_buffer));
    m_buffer = 0;
    m_bits = 0;
}
