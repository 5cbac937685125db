#pragma once
#include "Base/Archive/ArchiveFormat.h"

#include <vector>

// Maps file ids to files. A file is identified by its entry, the index of its first stream in the table of streams
// (ArchiveTable). The records are kept as they are stored in the archive. `m_links[i]` links record i to the next
// record of its bucket, and to the next one of its file.
class ArchiveDirectory {
public:
    // Loads stored records, and drops those whose entry is beyond the table. Returns false if an id occurs twice.
    bool Load(std::vector<DirRecord> records, u32 entryCount);
    const std::vector<DirRecord>& Records() const { return m_records; }

    u32  Find(u32 id) const;                    // returns the file's entry, or 0
    void Insert(u32 id, u32 entry);             // the id must be new
    bool Remove(u32 id);                        // returns true if it was the last id of its file
    void RemoveFile(u32 entry);                 // removes all ids of the file

    bool HasIds(u32 entry) const { return GetFirstRecord(entry) != None; }
    void GetRange(u32 entry, u32* smallest, u32* largest) const;        // 0 and 0 if it has no ids
    u32  EntryEnd() const { return u32(m_firstRecords.size()); }        // all entries with ids are below this

private:
    static constexpr u32 None = ~0u;

    struct Links {
        u32 nextInBucket;
        u32 nextOfFile;
    };

    // The records whose ids have the same low bits, newest first. The first record is copied here because most look-ups
    // need only that one.
    struct Bucket {
        u32 first = None;                       // index of the first record
        DirRecord record = {0, 0};
    };

    Bucket& GetBucket(u32 id) { return m_buckets[id & (m_buckets.size() - 1)]; }
    const Bucket& GetBucket(u32 id) const { return m_buckets[id & (m_buckets.size() - 1)]; }
    void SetFirstRecord(Bucket& bucket, u32 index) {
        bucket = {index, index == None ? DirRecord{0, 0} : m_records[index]};
    }
    u32  GetFirstRecord(u32 entry) const { return entry < m_firstRecords.size() ? m_firstRecords[entry] : None; }
    u32  FindRecord(u32 id) const;
    void LinkRecord(u32 index);
    void UnlinkFromBucket(u32 index);
    void UnlinkFromFile(u32 index);
    void Rehash();

    std::vector<DirRecord> m_records;
    std::vector<Links> m_links;
    std::vector<u32> m_freeRecords;
    std::vector<Bucket> m_buckets = std::vector<Bucket>(16);
    std::vector<u32> m_firstRecords;            // by entry
};
