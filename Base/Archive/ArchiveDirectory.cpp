/*
 * Maps file ids to table entries, where several ids may share one entry. The records form a flat
 * array that is saved as it is, and everything else is rebuilt from it by Load. Each used record
 * is in two linked lists of record indexes: one for its hash bucket and one for its entry. Insert
 * and Remove keep both lists, the links and the free records in step.
 */
#include "Base/Archive/ArchiveDirectory.h"
#include "Base/rtl/Log.h"

#include <algorithm>
#include <bit>

bool ArchiveDirectory::Load(std::vector<DirRecord> records, u32 entryCount) {
    *this = {};
    while (!records.empty() && !records.back().fileId)
        records.pop_back();
    m_records = std::move(records);
    m_links.resize(m_records.size());
    // The bucket count is a power of two and at least 16, so 20 records get 32 buckets.
    m_buckets.assign(std::bit_ceil(std::max<size_t>(m_records.size(), 16)), {});

    // Link the records that are in use, and clear the others.
    for (u32 i = 0; i < m_records.size(); ++i) {
        DirRecord& record = m_records[i];
        // Only earlier records are linked at this point, so a match means that the id occurs
        // twice. It would be unclear which entry is right, so the whole directory is rejected.
        if (record.fileId && FindRecord(record.fileId) != None) {
            *this = {};
            return false;
        }
        // Entry 0 and entries with the highest bit set also mean that the record is free.
        const bool isUsed = record.fileId && s32(record.entry) > 0;
        const bool hasValidEntry = record.entry < entryCount;
        if (isUsed && !hasValidEntry)
            LogPrintf(LOG_ERROR, "Entry %u exists in directory but not mft", record.entry);
        if (isUsed && hasValidEntry) {
            LinkRecord(i);
        } else {
            record = {0, 0};
            m_freeRecords.push_back(i);
        }
    }
    return true;
}

// Adds a record to its bucket and to the records of its file.
void ArchiveDirectory::LinkRecord(u32 index) {
    const DirRecord& record = m_records[index];
    if (record.entry >= m_firstRecords.size())
        m_firstRecords.resize(record.entry + 1, None);
    Bucket& bucket = GetBucket(record.fileId);
    // New records go to the front of both lists. The old first records have to be saved here,
    // before the next two lines replace them.
    m_links[index] = {bucket.first, m_firstRecords[record.entry]};
    SetFirstRecord(bucket, index);
    m_firstRecords[record.entry] = index;
}

// Doubles the number of buckets.
void ArchiveDirectory::Rehash() {
    // Only the bucket lists are rebuilt. The lists of each file's ids don't depend on the number
    // of buckets, so `nextOfFile` stays as it is.
    m_buckets.assign(m_buckets.size() * 2, {});
    for (u32 i = 0; i < m_records.size(); ++i)
        if (u32 id = m_records[i].fileId) {
            Bucket& bucket = GetBucket(id);
            m_links[i].nextInBucket = bucket.first;
            SetFirstRecord(bucket, i);
        }
}

u32 ArchiveDirectory::FindRecord(u32 id) const {
    u32 index = GetBucket(id).first;
    while (index != None && m_records[index].fileId != id)
        index = m_links[index].nextInBucket;
    return index;
}

u32 ArchiveDirectory::Find(u32 id) const {
    const Bucket& bucket = GetBucket(id);
    // The bucket holds a copy of its first record, so the common case needs no access to
    // `m_records`.
    if (bucket.record.fileId == id)
        return bucket.record.entry;
    u32 index = FindRecord(id);
    return index == None ? 0 : m_records[index].entry;
}

void ArchiveDirectory::Insert(u32 id, u32 entry) {
    // An id that is already in use has to be removed first, as ArchiveLinkId does.
    ASSERT(id && entry && FindRecord(id) == None);
    u32 index;
    if (m_freeRecords.empty()) {
        index = u32(m_records.size());
        m_records.push_back({0, 0});
        m_links.emplace_back();
        if (m_records.size() > m_buckets.size())
            Rehash();                           // skips the new record, which is linked below
    } else {
        index = m_freeRecords.back();
        m_freeRecords.pop_back();
    }
    m_records[index] = {id, entry};
    LinkRecord(index);
}

void ArchiveDirectory::UnlinkFromBucket(u32 index) {
    Bucket& bucket = GetBucket(m_records[index].fileId);
    const u32 next = m_links[index].nextInBucket;
    if (bucket.first == index) {
        SetFirstRecord(bucket, next);           // also updates the bucket's copy of the record
        return;
    }
    u32 previous = bucket.first;
    // Relies on the record being in this list; there is no check for its end.
    while (m_links[previous].nextInBucket != index)
        previous = m_links[previous].nextInBucket;
    m_links[previous].nextInBucket = next;
}

void ArchiveDirectory::UnlinkFromFile(u32 index) {
    u32& first = m_firstRecords[m_records[index].entry];
    const u32 next = m_links[index].nextOfFile;
    if (first == index) {
        first = next;
        return;
    }
    u32 previous = first;
    while (m_links[previous].nextOfFile != index)
        previous = m_links[previous].nextOfFile;
    m_links[previous].nextOfFile = next;
}

bool ArchiveDirectory::Remove(u32 id) {
    const u32 index = FindRecord(id);
    ASSERT(index != None);
    const u32 entry = m_records[index].entry;
    // Both calls read the record to find its lists, so it can be cleared only afterwards.
    UnlinkFromBucket(index);
    UnlinkFromFile(index);

    m_records[index] = {0, 0};
    // Only a used last record is dropped, so the indexes in `m_freeRecords` stay in range. Free
    // records may still end up last: removing index 1 and then 2 of three records leaves index 1
    // free at the end.
    if (index + 1 == m_records.size()) {
        m_records.pop_back();
        m_links.pop_back();
    } else {
        m_freeRecords.push_back(index);
    }
    const bool wasLastIdOfFile = !HasIds(entry);
    return wasLastIdOfFile;
}

void ArchiveDirectory::RemoveFile(u32 entry) {
    // Each Remove changes the file's first record, so it is looked up again every time.
    while (HasIds(entry))
        Remove(m_records[GetFirstRecord(entry)].fileId);
}

// Both results are 0 if the entry has no ids. As 0 is never a used id, it also marks `smallest` as
// not set yet: ids 7, 3 and 9 give 3 and 9.
void ArchiveDirectory::GetRange(u32 entry, u32* smallest, u32* largest) const {
    *smallest = *largest = 0;
    for (u32 index = GetFirstRecord(entry); index != None; index = m_links[index].nextOfFile) {
        u32 id = m_records[index].fileId;
        *smallest = *smallest ? std::min(*smallest, id) : id;
        *largest = std::max(*largest, id);
    }
}
