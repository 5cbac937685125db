#include "Base/Archive/ArchiveTable.h"
#include "Base/rtl/Crc.h"

#include <bitset>
#include <cstring>

static bool IsReservedEntry(const MftEntry& entry) {
    return entry.trailerSize == 0 && entry.flags == (MFT_ENTRY_IN_USE | MFT_ENTRY_HEAD) && entry.stream == 0 &&
        entry.next == 0;
}

bool ArchiveTableIsPlausible(const MftEntry firstEntries[4], u64 offset, u32 size) {
    MftHeader header;
    std::memcpy(&header, &firstEntries[0], sizeof header);
    const MftEntry& headerEntry = firstEntries[MFT_HEADER];
    const MftEntry& tableEntry = firstEntries[MFT_TABLE];
    return header.signature == MftSignature && header.reserved == 0 && header.entryCount >= MFT_FIRST_FILE &&
           u64(header.entryCount) * sizeof(MftEntry) == size && IsReservedEntry(headerEntry) &&
           IsReservedEntry(tableEntry) && IsReservedEntry(firstEntries[MFT_DIRECTORY]) && headerEntry.offset == 0 &&
           headerEntry.size == sizeof(ArchiveHeader) && tableEntry.offset == offset && tableEntry.size == size;
}

u32 ArchiveTable::Checksum(const std::vector<MftEntry>& entries) {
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
    ASSERT(SetData(MFT_HEADER, sizeof(ArchiveHeader), 0, 0) == 0);
}

bool ArchiveTable::Load(std::vector<MftEntry> entries, u64 offset, u32 sectorSize, u64 fileSize) {
    const u32 count = u32(entries.size());
    if (count < MFT_FIRST_FILE || !ArchiveTableIsPlausible(entries.data(), offset, count * u32(sizeof(MftEntry))) ||
        Checksum(entries) != entries[MFT_TABLE].crc)
        return false;

    // Check that every stream belongs to exactly one file, and that a file's streams have different numbers.
    std::vector<bool> isReached(count);
    for (u32 head = MFT_FIRST_FILE; head < count; ++head) {
        if (entries[head].flags != (MFT_ENTRY_IN_USE | MFT_ENTRY_HEAD))
            continue;
        std::bitset<256> hasStream;
        for (u32 i = head; i; i = entries[i].next) {
            if (i < MFT_FIRST_FILE || i >= count || isReached[i] || hasStream[entries[i].stream] ||
                (i != head && entries[i].flags != MFT_ENTRY_IN_USE))
                return false;
            isReached[i] = hasStream[entries[i].stream] = true;
        }
    }

    std::vector<ArchiveSpace::Extent> used;
    std::vector<u32> freeEntries;
    for (u32 i = 1; i < count; ++i) {
        MftEntry& entry = entries[i];
        if (i >= MFT_FIRST_FILE && !isReached[i]) {
            if (entry.flags & MFT_ENTRY_IN_USE)
                return false;
            entry = {};
            freeEntries.push_back(i);
        }
        if (!entry.size)
            continue;
        if (entry.offset % sectorSize || entry.offset > fileSize || entry.size > fileSize - entry.offset)
            return false;
        used.push_back({entry.offset, entry.size});
    }
    if (!m_space.Rebuild(sectorSize, std::move(used)))
        return false;
    m_entries = std::move(entries);
    m_freeEntries = std::move(freeEntries);
    return true;
}

bool ArchiveTable::IsHead(u32 index) const {
    return index >= MFT_FIRST_FILE && index < m_entries.size() && (m_entries[index].flags & MFT_ENTRY_HEAD);
}

bool ArchiveTable::HasFiles() const { return m_entries.size() - m_freeEntries.size() > MFT_FIRST_FILE; }

u32 ArchiveTable::NewFile(u8 stream) {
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
    m_entries[index].flags = MFT_ENTRY_IN_USE;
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
        if (index + 1 == m_entries.size())
            m_entries.pop_back();
        else
            m_freeEntries.push_back(index);
    }
}

u64 ArchiveTable::SetData(u32 index, u32 size, u32 trailerSize, u32 crc) {
    ASSERT(index < m_entries.size() && trailerSize <= size);
    MftEntry& entry = m_entries[index];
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
        header.generation = 1;
    header.entryCount = u32(m_entries.size());
    SetData(MFT_TABLE, u32(m_entries.size() * sizeof(MftEntry)), 0, Checksum(m_entries));
}
