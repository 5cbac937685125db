#pragma once
#include "Base/Archive/ArchiveFormat.h"

#include <vector>

// Which file an id names, as an index into the table of streams. Kept as the records that are stored; a record's links
// lie beside it under the same index.
class ArchiveDirectory {
public:
    // Takes over stored records; those that lead beyond the table are dropped. False when an id comes twice.
    bool Load(std::vector<DirRecord> records, u32 entryCount);
    const std::vector<DirRecord>& Records() const { return m_records; }

    u32  Find(u32 id) const;                    // the file's entry, or 0
    void Insert(u32 id, u32 entry);             // the id must be new
    bool Remove(u32 id);                        // true when it was the last id of its file
    void RemoveAll(u32 entry);

    bool HasIds(u32 entry) const { return FirstOf(entry) != None; }
    void GetRange(u32 entry, u32* smallest, u32* largest) const;
    u32  EntryLimit() const { return u32(m_firstOfEntry.size()); }      // no id leads to an entry from here on

private:
    static constexpr u32 None = ~0u;

    struct Links {
        u32 nextInBucket;
        u32 nextOfEntry;
    };

    // The newest record of those whose ids have the same low bits. It is copied here because most look-ups end with it.
    struct Bucket {
        u32 first = None;
        DirRecord record = {0, 0};
    };

    Bucket& BucketOf(u32 id) { return m_buckets[id & (m_buckets.size() - 1)]; }
    const Bucket& BucketOf(u32 id) const { return m_buckets[id & (m_buckets.size() - 1)]; }
    void SetFirst(Bucket& bucket, u32 index) { bucket = {index, index == None ? DirRecord{0, 0} : m_records[index]}; }
    u32  FirstOf(u32 entry) const { return entry < m_firstOfEntry.size() ? m_firstOfEntry[entry] : None; }
    u32  FindRecord(u32 id) const;
    void Link(u32 index);
    void Rehash();

    std::vector<DirRecord> m_records;
    std::vector<Links> m_links;
    std::vector<u32> m_free;
    std::vector<Bucket> m_buckets = std::vector<Bucket>(16);
    std::vector<u32> m_firstOfEntry;
};
