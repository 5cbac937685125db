#include "Base/rtl/BitStream.h"

u32 BitReader::Read(u32 bitCount) {
    ASSERT(bitCount <= 32);
    while (m_bitCount < bitCount) {
        if (m_current == m_end) {
            m_overflow = true;
            m_bitCount = bitCount;                          // the missing bits are 0
            break;
        }
        m_buffer |= u64(*m_current++) << m_bitCount;
        m_bitCount += 8;
    }
    u32 value = u32(m_buffer & ((u64(1) << bitCount) - 1));
    m_buffer >>= bitCount;
    m_bitCount -= bitCount;
    return value;
}

void BitWriter::Write(u32 bitCount, u32 value) {
    ASSERT(bitCount <= 32);
    ASSERT(bitCount == 32 || value >> bitCount == 0);
    m_buffer |= u64(value) << m_bitCount;
    for (m_bitCount += bitCount; m_bitCount >= 8; m_bitCount -= 8, m_buffer >>= 8)
        m_output.Add(u8(m_buffer));
}

void BitWriter::Flush() {
    if (m_bitCount > 0)
        m_output.Add(u8(m_buffer));
    m_buffer = 0;
    m_bitCount = 0;
}
