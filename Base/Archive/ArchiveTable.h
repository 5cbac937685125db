#pragma once
#include "Base/Archive/ArchiveSpace.h"

#include <vector>

// The table of streams, which also manages the space in the archive.
class ArchiveTable {
public:
    void Create();                          // creates an empty table
    // Loads the entries of a table that is stored at this offset. Returns false if anything in them is invalid.
    bool Load(std::vector<MftEntry> entries, u64 offset, u32 sectorSize, u64 fileSize);

    const std::vector<MftEntry>& Entries() const { return m_entries; }
    const MftEntry& operator[](u32 index) const {
        ASSERT(index < m_entries.size());
        return m_entries[index];
    }
    bool IsHead(u32 index) const;           // returns true for the first entry of a file
    bool HasFiles() const;
    ArchiveSpace& Space() { return m_space; }
    const ArchiveSpace& Space() const { return m_space; }

    u32  NewFile(u8 stream);                // returns the index of the file's head, which is its first stream
    u32  NewStream(u32 head, u8 stream);
    u32  FindStream(u32 head, u8 stream) const;     // returns 0 if there is none
    void FreeFile(u32 head);

    // Allocates space for a stream's new data and frees the old space. Returns the offset to write to.
    u64  SetData(u32 index, u32 size, u32 trailerSize, u32 crc);

    // Updates the table's generation number, its own entry and its checksum before it is written.
    void Seal();

private:
    static u32 Checksum(const std::vector<MftEntry>& entries);
    MftHeader& Header() { return reinterpret_cast<MftHeader&>(m_entries[0]); }

    std::vector<MftEntry> m_entries;
    std::vector<u32> m_freeEntries;
    ArchiveSpace m_space;
};

// Returns true if these can be the first entries of an intact table with this offset and size.
bool ArchiveTableIsPlausible(const MftEntry firstEntries[4], u64 offset, u32 size);
