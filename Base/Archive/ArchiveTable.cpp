/*
 * Keeps the streams of all files as entries in one array, where indexes chain the streams of a
 * file, and lets `m_space` choose where their bytes go. A table begins with Create, or with Load,
 * which checks stored entries before it adopts them. NewFile and NewStream only reserve an entry;
 * SetData then gives it space, and the caller writes the bytes there. Entries never move, since
 * chains and callers refer to them by index, so freed ones are reused through `m_freeEntries`.
 * Seal has to be the last change before the table is written.
 */
#include "Base/Archive/ArchiveTable.h"
#include "Base/rtl/Crc.h"

#include <bitset>
#include <cstring>

// Returns true if this can be the entry of the header, the directory or the table itself.
static bool IsReservedEntry(const MftEntry& entry) {
    return entry.trailerSize == 0 && entry.flags == (MFT_ENTRY_IN_USE | MFT_ENTRY_HEAD) && entry.stream == 0 &&
        entry.next == 0;
}

bool ArchiveTableIsPlausible(const MftEntry firstEntries[4], u64 offset, u32 size) {
    MftHeader header;                                       // of the table; it takes the place of entry 0
    std::memcpy(&header, &firstEntries[0], sizeof header);
    // The product is calculated in 64 bits, so a huge count can't wrap around to a matching size.
    // The smallest valid table has 16 entries of 24 bytes, 384 in all.
    if (header.signature != MftSignature || header.reserved != 0 || header.entryCount < MFT_FIRST_FILE ||
        u64(header.entryCount) * sizeof(MftEntry) != size)
        return false;
    for (u32 i : {MFT_HEADER, MFT_DIRECTORY, MFT_TABLE})
        if (!IsReservedEntry(firstEntries[i]))
            return false;
    const MftEntry& archiveHeaderEntry = firstEntries[MFT_HEADER];
    if (archiveHeaderEntry.offset != 0 || archiveHeaderEntry.size != sizeof(ArchiveHeader))
        return false;
    const MftEntry& tableEntry = firstEntries[MFT_TABLE];
    // A table records its own position, so a copy of its bytes at another offset is rejected.
    return tableEntry.offset == offset && tableEntry.size == size;
}

// Skips the table's own entry, because it contains the checksum.
u32 ArchiveTable::Checksum(const std::vector<MftEntry>& entries) {
    // With 16 entries, this covers entries 0 to 2 (72 bytes), and the next call continues with
    // entries 4 to 15 (288 bytes).
    u32 crc = Crc32(0, entries.data(), MFT_TABLE * sizeof(MftEntry));
    return Crc32(crc, &entries[MFT_TABLE + 1], (entries.size() - MFT_TABLE - 1) * sizeof(MftEntry));
}

void ArchiveTable::Create() {
    m_entries.assign(MFT_FIRST_FILE, {});
    m_freeEntries.clear();
    Header() = {MftSignature, 0, 0, MFT_FIRST_FILE, 0};
    for (u32 i : {MFT_HEADER, MFT_DIRECTORY, MFT_TABLE})
        m_entries[i].flags = MFT_ENTRY_IN_USE | MFT_ENTRY_HEAD;
    m_space.Rebuild(ArchiveSectorSize, {});
    // The space is still empty, so this first allocation gets offset 0 and reserves the whole
    // first sector for the header.
    const u64 headerOffset = SetData(MFT_HEADER, sizeof(ArchiveHeader), 0, 0);
    ASSERT(headerOffset == 0);
}

// Marks all entries that belong to a file. Returns false if an entry belongs to several files, or if a file has several
// streams with the same number.
static bool MarkFileEntries(const std::vector<MftEntry>& entries, std::vector<bool>& belongsToFile) {
    const u32 count = u32(entries.size());
    for (u32 head = MFT_FIRST_FILE; head < count; ++head) {
        if (entries[head].flags != (MFT_ENTRY_IN_USE | MFT_ENTRY_HEAD))
            continue;
        std::bitset<256> hasStream;
        for (u32 i = head; i; i = entries[i].next) {
            const bool isValidIndex = i >= MFT_FIRST_FILE && i < count;
            // The index is checked first, because it comes from the file and is used as a
            // subscript. The mark also ends cycles: in 16 -> 17 -> 16, the second visit to 16
            // fails.
            if (!isValidIndex || belongsToFile[i])
                return false;
            if (hasStream[entries[i].stream])
                return false;
            if (i != head && entries[i].flags != MFT_ENTRY_IN_USE)
                return false;
            belongsToFile[i] = true;
            hasStream[entries[i].stream] = true;
        }
    }
    return true;
}

// Lists the space that the entries use. Returns false if some of it is invalid.
static bool ListUsedSpace(const std::vector<MftEntry>& entries, u32 sectorSize, u64 fileSize,
                          std::vector<ArchiveSpace::Extent>& used) {
    for (u32 i = MFT_HEADER; i < entries.size(); ++i) {
        const MftEntry& entry = entries[i];
        if (!entry.size)
            continue;
        // `fileSize - entry.offset` can't wrap, because larger offsets are rejected before it. In
        // a file of 1000 bytes, an entry at 512 may have up to 488 bytes.
        if (entry.offset % sectorSize || entry.offset > fileSize || entry.size > fileSize - entry.offset)
            return false;
        used.push_back({entry.offset, entry.size});
    }
    return true;
}

bool ArchiveTable::Load(std::vector<MftEntry> entries, u64 offset, u32 sectorSize, u64 fileSize) {
    const u32 count = u32(entries.size());
    if (count < MFT_FIRST_FILE || !ArchiveTableIsPlausible(entries.data(), offset, count * u32(sizeof(MftEntry))) ||
        Checksum(entries) != entries[MFT_TABLE].crc)
        return false;
    std::vector<bool> belongsToFile(count);
    if (!MarkFileEntries(entries, belongsToFile))
        return false;

    // Entries that belong to no file have to be free.
    std::vector<u32> freeEntries;
    for (u32 i = MFT_FIRST_FILE; i < count; ++i) {
        if (belongsToFile[i])
            continue;
        if (entries[i].flags & MFT_ENTRY_IN_USE)
            return false;
        // Clear leftover fields before ListUsedSpace runs, or a free entry with a size would still
        // claim space.
        entries[i] = {};
        freeEntries.push_back(i);
    }
    std::vector<ArchiveSpace::Extent> used;
    if (!ListUsedSpace(entries, sectorSize, fileSize, used) || !m_space.Rebuild(sectorSize, std::move(used)))
        return false;
    m_entries = std::move(entries);
    m_freeEntries = std::move(freeEntries);
    return true;
}

bool ArchiveTable::IsHead(u32 index) const {
    // The reserved entries have the head flag too, so the flag alone isn't enough.
    return index >= MFT_FIRST_FILE && index < m_entries.size() && (m_entries[index].flags & MFT_ENTRY_HEAD);
}

bool ArchiveTable::HasFiles() const { return m_entries.size() - m_freeEntries.size() > MFT_FIRST_FILE; }

u32 ArchiveTable::NewFile(u8 stream) {
    // Use a free entry, if there is one.
    u32 index;
    if (m_freeEntries.empty()) {
        index = u32(m_entries.size());
        m_entries.emplace_back();
    } else {
        index = m_freeEntries.back();
        m_freeEntries.pop_back();
    }
    m_entries[index] = {};
    m_entries[index].flags = MFT_ENTRY_IN_USE | MFT_ENTRY_HEAD;
    m_entries[index].stream = stream;
    return index;
}

u32 ArchiveTable::NewStream(u32 head, u8 stream) {
    ASSERT(IsHead(head) && !FindStream(head, stream));
    u32 index = NewFile(stream);
    m_entries[index].flags = MFT_ENTRY_IN_USE;              // unlike a new file, it isn't a head
    // The new stream goes directly after the head, whose index therefore stays the file's entry.
    // Adding 17 and then 18 to file 16 gives 16 -> 18 -> 17.
    m_entries[index].next = m_entries[head].next;
    m_entries[head].next = index;
    return index;
}

u32 ArchiveTable::FindStream(u32 head, u8 stream) const {
    ASSERT(IsHead(head));
    u32 index = head;
    while (index && m_entries[index].stream != stream)
        index = m_entries[index].next;
    return index;
}

void ArchiveTable::FreeFile(u32 head) {
    ASSERT(IsHead(head));
    for (u32 index = head, next; index; index = next) {
        MftEntry& entry = m_entries[index];
        next = entry.next;
        if (entry.size)
            m_space.Free(entry.offset, entry.size);
        entry = {};
        // Only a freed entry at the very end shortens the table. If 16 -> 17 is freed from a table
        // of 18 entries, 16 becomes a free entry and 17 is removed, which leaves 17 entries.
        if (index + 1 == m_entries.size())
            m_entries.pop_back();
        else
            m_freeEntries.push_back(index);
    }
}

u64 ArchiveTable::SetData(u32 index, u32 size, u32 trailerSize, u32 crc) {
    ASSERT(index < m_entries.size() && trailerSize <= size);
    MftEntry& entry = m_entries[index];
    // The old extent stays unavailable until a later commit ends, so the new data can't overwrite
    // it even though it is freed first.
    if (entry.size)
        m_space.Free(entry.offset, entry.size);
    entry.offset = size ? m_space.Allocate(size) : 0;
    entry.size = size;
    entry.trailerSize = u16(trailerSize);
    entry.crc = crc;
    return entry.offset;
}

void ArchiveTable::Seal() {
    MftHeader& header = Header();
    if (++header.generation == 0)
        header.generation = 1;                              // 0 is invalid
    header.entryCount = u32(m_entries.size());
    // The checksum includes the generation and the count, so both are set before. It skips the
    // entry that SetData changes here, so moving the table doesn't invalidate it.
    SetData(MFT_TABLE, u32(m_entries.size() * sizeof(MftEntry)), 0, Checksum(m_entries));
}
