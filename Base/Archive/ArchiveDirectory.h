#pragma once
#include "Base/Archive/ArchiveFormat.h"

#include <vector>

// Maps file ids to files, which are indices into the table of streams. Keeps the records as they are stored; the links
// of a record have the same index in an array of their own.
class ArchiveDirectory {
public:
    // Takes over stored records and drops those whose entry is beyond the table. Returns false if an id occurs twice.
    bool Load(std::vector<DirRecord> records, u32 entryCount);
    const std::vector<DirRecord>& Records() const { return m_records; }

    u32  Find(u32 id) const;                    // the file's entry, or 0
    void Insert(u32 id, u32 entry);             // the id must be new
    bool Remove(u32 id);                        // returns true if it was the last id of its file
    void RemoveAll(u32 entry);

    bool HasIds(u32 entry) const { return FirstOf(entry) != None; }
    void GetRange(u32 entry, u32* smallest, u32* largest) const;
    u32  EntryLimit() const { return u32(m_firstOfEntry.size()); }      // all entries with ids are below this

private:
    static constexpr u32 None = ~0u;

    struct Links {
        u32 nextInBucket;
        u32 nextOfEntry;
    };

    // The newest record among those whose ids have the same low bits. It is copied here because most look-ups end with
    // it.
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
