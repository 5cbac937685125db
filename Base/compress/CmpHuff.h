#pragma once
#include "Base/compress/CmpFormat.h"

// Huffman codes, for writing.

// Packs bits into words. What doesn't fit is dropped and remembered.
class CmpBitWriter {
public:
    CmpBitWriter(void* out, u32 capacity)
        : m_start(static_cast<u8*>(out)), m_next(m_start), m_end(m_start + (capacity & ~3u)) {}

    // At most 32 bits, and nothing in value above them.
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

// Gives count symbols their codes. False when the lengths want more codes than there are.
bool CmpAssignCodes(const u8* lengths, u32 count, CmpCode* codes);

// The best code lengths for these frequencies. Returns the number of symbols that the code covers.
u32 CmpBuildLengths(const u32* frequencies, u32 count, u8* lengths);

// Builds the code of an alphabet and writes its table.
void CmpWriteCode(CmpBitWriter& out, const u32* frequencies, u32 count, CmpCode* codes);
