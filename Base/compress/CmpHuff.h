#pragma once
#include "Base/compress/CmpFormat.h"

// Huffman codes, for writing.

// Packs bits into words. Bits that don't fit are dropped, and IsFull then returns true.
class CmpBitWriter {
public:
    CmpBitWriter(void* out, u32 capacity)
        : m_start(static_cast<u8*>(out)), m_next(m_start), m_end(m_start + (capacity & ~3u)) {}

    // `bits` is at most 32; no higher bits of `value` may be set.
    void Write(u64 value, u32 bits) {
        m_held = m_held << bits | value;
        m_count += bits;
        if (m_count >= 32)
            Store(u32(m_held >> (m_count -= 32)));
    }
    u32 Finish() {
        if (m_count) {
            Store(u32(m_held << (32 - m_count)));
            m_count = 0;
        }
        return u32(m_next - m_start);
    }
    bool IsFull() const { return m_full; }

private:
    void Store(u32 word);

    u8*  m_start;
    u8*  m_next;
    u8*  m_end;
    u64  m_held = 0;
    u32  m_count = 0;       // bits held, below 32 between calls
    bool m_full = false;
};

struct CmpCode {
    u32 bits;
    u32 length;
};

// Assigns codes to `count` symbols. Returns false if there aren't enough codes for the lengths.
bool CmpAssignCodes(const u8* lengths, u32 count, CmpCode* codes);

// Finds the best code lengths for these frequencies. Returns the number of symbols that have a code.
u32 CmpBuildLengths(const u32* frequencies, u32 count, u8* lengths);

// Builds the code of an alphabet and writes its table.
void CmpWriteCode(CmpBitWriter& out, const u32* frequencies, u32 count, CmpCode* codes);
