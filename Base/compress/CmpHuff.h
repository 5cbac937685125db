#pragma once
#include "Base/compress/CmpFormat.h"

// Huffman codes for the compressor.

// Packs bits into 32-bit words. Bits that don't fit are dropped, and IsFull returns true from then on.
class CmpBitWriter {
public:
    CmpBitWriter(void* output, u32 capacity)
        : m_start(static_cast<u8*>(output)), m_next(m_start), m_end(m_start + (capacity & ~3u)) {}

    // `bitCount` is at most 32. `value` must not have more bits.
    void Write(u64 value, u32 bitCount) {
        m_buffer = m_buffer << bitCount | value;
        m_bitCount += bitCount;
        if (m_bitCount >= 32)
            Store(u32(m_buffer >> (m_bitCount -= 32)));
    }
    u32 Finish() {
        if (m_bitCount) {
            Store(u32(m_buffer << (32 - m_bitCount)));
            m_bitCount = 0;
        }
        return u32(m_next - m_start);
    }
    bool IsFull() const { return m_full; }

private:
    void Store(u32 word);

    u8*  m_start;
    u8*  m_next;
    u8*  m_end;
    u64  m_buffer = 0;
    u32  m_bitCount = 0;    // bits in the buffer, less than 32 between calls
    bool m_full = false;
};

struct CmpCode {
    u32 bits;
    u32 length;
};

// Assigns codes with these lengths to `count` symbols. Returns false if there aren't enough codes.
bool CmpAssignCodes(const u8* lengths, u32 count, CmpCode* codes);

// Calculates the best code lengths for these frequencies. Returns the number of symbols up to the last one that occurs.
u32 CmpBuildLengths(const u32* frequencies, u32 count, u8* lengths);

// Creates a Huffman code for these frequencies, and writes its code table.
void CmpWriteCodeTable(CmpBitWriter& output, const u32* frequencies, u32 count, CmpCode* codes);
