#pragma once
#include "Base/rtl/Array.h"

// Read and write values of up to 32 bits, which are packed into bytes with the lowest bit first.

class BitReader {
public:
    BitReader() = default;
    BitReader(const void* data, size_t size)
        : m_start(static_cast<const u8*>(data)), m_current(m_start), m_end(m_start + size) {}
    explicit BitReader(const TArray<u8>& data) : BitReader(data.Data(), data.Count()) {}

    // Bits beyond the end read as 0, and Overflow returns true from then on. So one check after a whole record is
    // enough.
    u32 Read(u32 bitCount);
    bool Overflow() const { return m_overflow; }
    bool AtEnd() const { return m_bitCount == 0 && m_current == m_end; }
    size_t BytesConsumed() const { return size_t(m_current - m_start); }

private:
    const u8* m_start = nullptr;
    const u8* m_current = nullptr;
    const u8* m_end = nullptr;
    u64       m_buffer = 0;
    u32       m_bitCount = 0;    // number of bits in the buffer
    bool      m_overflow = false;
};

class BitWriter {
public:
    explicit BitWriter(TArray<u8>& output) : m_output(output) {}

    void Write(u32 bitCount, u32 value);    // `value` must fit into `bitCount` bits
    void Flush();                           // fills the last byte with zero bits

private:
    TArray<u8>& m_output;
    u64         m_buffer = 0;
    u32         m_bitCount = 0;    // number of bits in the buffer, less than 8 between calls
};
