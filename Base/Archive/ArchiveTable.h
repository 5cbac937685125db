#pragma once
#include "Base/Archive/ArchiveSpace.h"

#include <vector>

// The table of streams, and through it the archive's space.
class ArchiveTable {
public:
    void Create();                          // an empty one
    // Takes over a stored table that lies at this offset. False when anything in it is wrong.
    bool Load(std::vector<MftEntry> entries, u64 offset, u32 sectorSize, u64 fileSize);

    const std::vector<MftEntry>& Entries() const { return m_entries; }
    const MftEntry& operator[](u32 index) const {
        ASSERT(index < m_entries.size());
        return m_entries[index];
    }
    bool IsHead(u32 index) const;           // of a file
    bool HasFiles() const;
    ArchiveSpace& Space() { return m_space; }
    const ArchiveSpace& Space() const { return m_space; }

    u32  NewFile(u8 stream);                // the index of its head
    u32  NewStream(u32 head, u8 stream);
    u32  FindStream(u32 head, u8 stream) const;     // 0: none
    void FreeFile(u32 head);

    // Gives the stream room for new data and frees the old. The offset is where to write.
    u64  SetData(u32 index, u32 size, u32 trailerSize, u32 crc);

    // The next generation of the table itself, with its place and checksum.
    void Seal();

private:
    static u32 Checksum(const std::vector<MftEntry>& entries);
    MftHeader& Header() { return reinterpret_cast<MftHeader&>(m_entries[0]); }

    std::vector<MftEntry> m_entries;
    std::vector<u32> m_free;
    ArchiveSpace m_space;
};

// Whether the first entries of a table that lies here and is this large are those of a whole one.
bool ArchiveTableIsPlausible(const MftEntry first[4], u64 offset, u32 size);
