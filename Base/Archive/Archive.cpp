#include "Base/Archive/Archive.h"
#include "Base/Archive/ArchiveDirectory.h"
#include "Base/Archive/ArchiveTable.h"
#include "Base/rtl/Crc.h"
#include "Base/rtl/Log.h"

#include <algorithm>
#include <bit>

// The step of the current commit, named after what it is waiting for.
enum class CommitState {
    Idle,               // nothing: there is no commit
    Tables,             // the new tables have to reach the disk
    Header,             // the header that points to them has to reach the disk
    Failed,             // a request failed, so nothing more is committed
};

struct Archive {
    explicit Archive(ArchiveIo& disk) : io(disk) {}

    ArchiveIo& io;
    ArchiveHeader header = {};
    ArchiveTable table;
    ArchiveDirectory directory;
    bool autoCommit = true;
    bool modified = false;          // has changes since the last commit began
    CommitState commit = CommitState::Idle;
};

static constexpr u32 BlockSize = 1 << 20;

// Writes the part of the header that changes with each commit.
static void WriteHeaderTail(Archive* archive) {
    archive->io.QueueWrite(reinterpret_cast<const u8*>(&archive->header) + ArchiveHeaderTail, ArchiveHeaderTail,
                           sizeof(ArchiveHeader) - ArchiveHeaderTail);
}

// The first step of a commit: writes the changed tables. ArchiveRequestDone continues with CommitHeader when they are
// on the disk, so the header always points to complete tables.
static void Commit(Archive* archive) {
    ASSERT(archive->modified && archive->commit == CommitState::Idle && (archive->header.flags & ARCHIVE_FLAG_OPEN));
    archive->modified = false;
    ArchiveTable& table = archive->table;

    auto& records = archive->directory.Records();
    const u32 directorySize = u32(records.size() * sizeof(DirRecord));
    const u32 directoryCrc = Crc32(0, records.data(), directorySize);
    const u64 directoryOffset = table.SetData(MFT_DIRECTORY, directorySize, 0, directoryCrc);
    if (directorySize)
        archive->io.QueueWrite(records.data(), directoryOffset, directorySize);

    table.Seal();                               // moves the table to new space, and updates its size and checksum
    const MftEntry& tableEntry = table[MFT_TABLE];
    archive->io.QueueWrite(table.Entries().data(), tableEntry.offset, tableEntry.size);
    archive->header.tableOffset = tableEntry.offset;
    archive->header.tableSize = tableEntry.size;

    // The last committed tables on the disk still refer to space that has been freed since then. That space can't be
    // used again until this commit is complete.
    table.Space().BeginCommit();
    archive->commit = CommitState::Tables;
    archive->io.QueueFlush();
}

// The second step of a commit: makes the header point to the new tables, which are on the disk now.
static void CommitHeader(Archive* archive) {
    WriteHeaderTail(archive);
    archive->commit = CommitState::Header;
    archive->io.QueueFlush();
    // The barrier is done after the flush, and ArchiveRequestDone then calls CompleteCommit. If the flush has failed,
    // the state is Failed by then, and CompleteCommit isn't called.
    archive->io.QueueBarrier();
}

// Called when the header is on the disk, too.
static void CompleteCommit(Archive* archive) {
    archive->table.Space().EndCommit();
    archive->commit = CommitState::Idle;
    if (!archive->modified) {
        archive->header.flags &= ~ARCHIVE_FLAG_OPEN;
        WriteHeaderTail(archive);
    } else if (archive->autoCommit) {
        Commit(archive);                        // changes that were made during this commit
    }
}

void ArchiveRequestDone(Archive* archive, ArchiveRequest request, bool success) {
    if (archive->commit == CommitState::Failed)
        return;                                 // until the archive is opened again
    if (!success) {
        archive->commit = CommitState::Failed;
        LogPrintf(LOG_ERROR, "The archive cannot be written; changes since the last commit will be lost");
        return;
    }
    if (request == ArchiveRequest::Flush && archive->commit == CommitState::Tables)
        CommitHeader(archive);
    else if (request == ArchiveRequest::Barrier && archive->commit == CommitState::Header)
        CompleteCommit(archive);                // CommitHeader has queued the barrier after its flush
}

// Has to be called before each change. Marks the archive on the disk as having uncommitted changes.
static void BeginChange(Archive* archive) {
    if (archive->modified)
        return;
    archive->modified = true;
    if (archive->commit == CommitState::Idle && !(archive->header.flags & ARCHIVE_FLAG_OPEN)) {
        archive->header.flags |= ARCHIVE_FLAG_OPEN;
        WriteHeaderTail(archive);
    }
}

// Has to be called after each change.
static void EndChange(Archive* archive) {
    if (archive->autoCommit && archive->commit == CommitState::Idle)
        Commit(archive);
}

void ArchiveSetAutoCommit(Archive* archive, bool on) {
    archive->autoCommit = on;
    if (archive->modified && archive->commit == CommitState::Idle)
        Commit(archive);
}

u32 ArchiveGetTableSize(const Archive* archive) {
    return u32(archive->table.Entries().size() * sizeof(MftEntry) +
               archive->directory.Records().size() * sizeof(DirRecord));
}

u32 ArchiveFindStream(const Archive* archive, u32 id, u8 stream) {
    u32 head = archive->directory.Find(id);
    return head ? archive->table.FindStream(head, stream) : 0;
}

bool ArchiveGetStreamInfo(const Archive* archive, u32 id, u8 stream, ArchiveStreamLocation* location) {
    const u32 index = ArchiveFindStream(archive, id, stream);
    if (!index) {
        *location = {};
        return false;
    }
    const MftEntry& entry = archive->table[index];
    *location = {index, entry.size, entry.trailerSize};
    return true;
}

void ArchiveReadStream(const Archive* archive, u32 index, void* data, u32* crc) {
    const MftEntry& entry = archive->table[index];
    ASSERT(index >= MFT_FIRST_FILE && entry.size);
    *crc = entry.crc;
    archive->io.QueueRead(data, entry.offset, entry.size);
}

u32 ArchiveWriteStream(Archive* archive, u32 id, u8 stream, const void* data, u32 size, u32 trailerSize) {
    ASSERT(id);
    BeginChange(archive);

    // Find the stream's entry, or create it.
    const u32 head = archive->directory.Find(id);
    u32 index;
    if (!head) {
        index = archive->table.NewFile(stream);
        archive->directory.Insert(id, index);
    } else {
        index = archive->table.FindStream(head, stream);
        if (!index)
            index = archive->table.NewStream(head, stream);
    }

    u64 offset = archive->table.SetData(index, size, trailerSize, Crc32(0, data, size));
    if (size)
        archive->io.QueueWrite(data, offset, size);
    EndChange(archive);
    return index;
}

// Removes an id if it exists. Also deletes its file if that was the file's last id.
static void RemoveId(Archive* archive, u32 id) {
    u32 head = archive->directory.Find(id);
    if (head && archive->directory.Remove(id))
        archive->table.FreeFile(head);
}

bool ArchiveDeleteId(Archive* archive, u32 id) {
    if (!archive->directory.Find(id))
        return false;
    BeginChange(archive);
    RemoveId(archive, id);
    EndChange(archive);
    return true;
}

bool ArchiveLinkId(Archive* archive, u32 newId, u32 existingId) {
    ASSERT(newId);
    u32 head = archive->directory.Find(existingId);
    if (!head)
        return false;
    if (archive->directory.Find(newId) == head)
        return true;
    BeginChange(archive);
    RemoveId(archive, newId);
    archive->directory.Insert(newId, head);
    EndChange(archive);
    return true;
}

bool ArchiveGetIdRange(const Archive* archive, u32 id, u32* smallest, u32* largest) {
    u32 head = archive->directory.Find(id);
    archive->directory.GetRange(head, smallest, largest);
    return head != 0;
}

void ArchiveListStreams(const Archive* archive, TArray<ArchiveStreamInfo>& out) {
    const auto& entries = archive->table.Entries();
    for (u32 head = MFT_FIRST_FILE; head < entries.size(); ++head) {
        if (!archive->table.IsHead(head))
            continue;
        u32 smallest, largest;
        archive->directory.GetRange(head, &smallest, &largest);
        for (u32 i = head; i; i = entries[i].next) {
            // The entry's size already includes the trailer, so this counts the trailer twice. That does no harm, since
            // callers only use the size to report progress.
            const MftEntry& entry = entries[i];
            out.Add({.offset = entry.offset,
                     .size = entry.size + entry.trailerSize,
                     .stream = entry.stream,
                     .mark = 0,
                     .reserved = 0,
                     .smallestId = smallest,
                     .largestId = largest});
        }
    }
}

void ArchiveMarkVerify(Archive* archive) {
    archive->header.flags |= ARCHIVE_FLAG_VERIFY;
    if (archive->commit == CommitState::Idle)
        WriteHeaderTail(archive);
}

u64 ArchiveClose(Archive* archive) {
    u64 end = archive->table.Space().End();
    delete archive;
    return end;
}

Archive* ArchiveCreate(ArchiveIo& io) {
    auto archive = std::make_unique<Archive>(io);
    ArchiveHeader& header = archive->header;
    header = {.signature = ArchiveSignature,
              .headerSize = sizeof header,
              .sectorSize = ArchiveSectorSize,
              .headerCrc = 0,                   // calculated below
              .tableOffset = 0,
              .tableSize = 0,
              .flags = ARCHIVE_FLAG_OPEN};
    header.headerCrc = Crc32(0, &header, offsetof(ArchiveHeader, headerCrc));
    archive->table.Create();
    if (!io.Write(&header, 0, sizeof header))
        return nullptr;
    archive->modified = true;
    Commit(archive.get());
    return archive.release();
}

namespace {

// Reads an archive's tables and repairs them if necessary. If the disk fails to read them, nothing is repaired: the
// disk may work again next time, while a repair would permanently go back to an older state.
class Opener {
public:
    Opener(Archive& archive, u64 fileSize, ArchiveProgressProc progress)
        : m_archive(archive), m_fileSize(fileSize), m_progress(progress) {}

    bool Open(bool verify);
    bool WasRepaired() const { return m_wasRepaired; }
    // Returns true if the header is valid, but nothing was ever committed.
    bool IsNew() const { return m_isNew; }

private:
    struct Candidate { u64 offset; u32 size, generation; };

    bool ReadHeader();
    bool LoadTables(u64 offset, u32 size);
    bool LoadDirectory();
    void RemoveUnmatchedEntries();
    bool Repair(bool hasTables);
    bool FindTables(std::vector<Candidate>& candidates);
    static void SortNewestFirst(std::vector<Candidate>& candidates);
    bool LoadNewestTables();
    void DeleteCorruptFiles();
    void ReportCheckProgress(u32 entry, u32 firstStep);
    bool AreStreamsIntact(u32 head);
    bool IsIntact(const MftEntry& entry);

    bool Read(void* data, u64 offset, u32 size) {
        m_readFailed |= !m_archive.io.Read(data, offset, size);
        return !m_readFailed;
    }
    void ReportProgress() {
        if (m_progress)
            m_progress(m_step, m_totalSteps);
        ++m_step;
    }

    Archive& m_archive;
    const u64 m_fileSize;
    const ArchiveProgressProc m_progress;
    std::vector<u8> m_buffer;
    bool m_readFailed = false;
    bool m_wasRepaired = false;
    bool m_isNew = false;
    u32 m_step = 0;
    u32 m_totalSteps = 0;
};

// Returns true if the first sector contains a valid header.
bool Opener::ReadHeader() {
    ArchiveHeader& header = m_archive.header;
    return m_fileSize >= sizeof header && Read(&header, 0, sizeof header) && header.signature == ArchiveSignature &&
        header.headerSize >= sizeof header && std::has_single_bit(header.sectorSize) &&
        header.sectorSize <= ArchiveMaxSectorSize &&
        header.headerCrc == Crc32(0, &header, offsetof(ArchiveHeader, headerCrc));
}

// Checks the first entries before reading the whole table.
bool Opener::LoadTables(u64 offset, u32 size) {
    MftEntry firstEntries[MFT_FIRST_FILE];
    if (size < sizeof firstEntries || size % sizeof(MftEntry) || offset > m_fileSize || size > m_fileSize - offset ||
        !Read(firstEntries, offset, sizeof firstEntries) || !ArchiveTableIsPlausible(firstEntries, offset, size))
        return false;
    std::vector<MftEntry> entries(size / sizeof(MftEntry));
    return Read(entries.data(), offset, size) &&
        m_archive.table.Load(std::move(entries), offset, m_archive.header.sectorSize, m_fileSize) && LoadDirectory();
}

// Loads the directory, which exists only if the archive has files. Returns false if it is corrupt.
bool Opener::LoadDirectory() {
    std::vector<DirRecord> records;
    if (m_archive.table.HasFiles()) {
        const MftEntry& entry = m_archive.table[MFT_DIRECTORY];
        if (!entry.size || entry.size % sizeof(DirRecord))
            return false;
        records.resize(entry.size / sizeof(DirRecord));
        if (!Read(records.data(), entry.offset, entry.size) || Crc32(0, records.data(), entry.size) != entry.crc)
            return false;
    }
    return m_archive.directory.Load(std::move(records), u32(m_archive.table.Entries().size()));
}

// Removes ids without a file and files without an id.
void Opener::RemoveUnmatchedEntries() {
    ArchiveTable& table = m_archive.table;
    ArchiveDirectory& directory = m_archive.directory;
    // Check all entries that the table or the directory has. The directory may refer to entries beyond the end of the
    // table, because the table becomes shorter when its last entry is freed. A corrupt directory may also refer to the
    // reserved entries before MFT_FIRST_FILE, so begin with entry 1.
    const u32 entryEnd = std::max(u32(table.Entries().size()), directory.EntryEnd());
    for (u32 i = 1; i < entryEnd; ++i) {
        if (directory.HasIds(i) && !table.IsHead(i)) {
            LogPrintf(LOG_ERROR, "Entry %u exists in directory but not mft", i);
            directory.RemoveFile(i);
        } else if (!directory.HasIds(i) && table.IsHead(i)) {
            LogPrintf(LOG_ERROR, "Entry %u exists in mft but not directory", i);
            table.FreeFile(i);
        }
    }
}

// Loads the tables, and repairs them if necessary or requested. Returns false if the archive can't be used.
bool Opener::Open(bool verify) {
    if (!ReadHeader())
        return false;
    ArchiveHeader& header = m_archive.header;
    verify |= (header.flags & ARCHIVE_FLAG_VERIFY) != 0;
    header.flags = 0;           // they describe the state after the last run; BeginChange sets them for this one
    bool hasTables = LoadTables(header.tableOffset, header.tableSize);
    if (m_readFailed)
        return false;
    if (!hasTables || verify) {
        m_wasRepaired = true;
        return Repair(hasTables);
    }
    RemoveUnmatchedEntries();
    return true;
}

// Checks all streams, and searches for older tables first if the current ones are corrupt. Returns false if there are
// no usable tables.
bool Opener::Repair(bool hasTables) {
    LogPrintf(LOG_PERF, "Repairing corrupt archive");
    m_buffer.resize(std::min<u64>(BlockSize, m_fileSize));
    // The search for tables reports a step for each block. The check of the streams has as many steps, but at least 10,
    // so that the progress of a small archive is visible, too.
    const u32 blockCount = u32((m_fileSize + BlockSize - 1) / BlockSize);
    const u32 searchSteps = hasTables ? 0 : blockCount;
    const u32 checkSteps = std::max(blockCount, 10u);
    m_totalSteps = searchSteps + checkSteps;
    if (!hasTables && !LoadNewestTables())
        return false;
    RemoveUnmatchedEntries();
    DeleteCorruptFiles();
    m_step = m_totalSteps;
    ReportProgress();                                   // 100%
    return true;
}

static u64 GetTableSize(const MftHeader& header) { return u64(header.entryCount) * sizeof(MftEntry); }

// Returns true if this can be the start of a table that has at most `availableSize` bytes.
static bool LooksLikeTable(const MftHeader& header, u64 availableSize) {
    if (header.signature != MftSignature || header.reserved != 0 || header.generation == 0)
        return false;
    return header.entryCount >= MFT_FIRST_FILE && GetTableSize(header) <= availableSize;
}

// Finds everything that looks like a table. Returns false if the disk fails.
bool Opener::FindTables(std::vector<Candidate>& candidates) {
    const u32 sectorSize = m_archive.header.sectorSize;
    for (u64 offset = 0; offset < m_fileSize; offset += BlockSize) {
        ReportProgress();
        u32 size = u32(std::min<u64>(BlockSize, m_fileSize - offset));
        if (!Read(m_buffer.data(), offset, size))
            return false;
        for (u32 i = 0; i + sizeof(MftHeader) <= size; i += sectorSize) {
            MftHeader header;
            std::memcpy(&header, &m_buffer[i], sizeof header);
            const u64 tableOffset = offset + i;
            if (LooksLikeTable(header, m_fileSize - tableOffset))
                candidates.push_back({tableOffset, u32(GetTableSize(header)), header.generation});
        }
    }
    return true;
}

// Generation numbers wrap around, so this compares them relative to the first candidate's.
void Opener::SortNewestFirst(std::vector<Candidate>& candidates) {
    const u32 reference = candidates.front().generation;
    std::ranges::stable_sort(candidates, std::greater(),
                             [&](const Candidate& c) { return s32(c.generation - reference); });
}

// Searches the whole file for tables, and loads the newest intact ones.
bool Opener::LoadNewestTables() {
    std::vector<Candidate> candidates;
    if (!FindTables(candidates))
        return false;
    if (candidates.empty()) {
        m_isNew = m_archive.header.tableSize == 0;      // the archive was created, but its first commit never ended
        return false;
    }

    SortNewestFirst(candidates);
    // All tables together are hardly ever larger than the file. This generous limit stops a manipulated file, in which
    // many tables overlap, from keeping the program busy for hours.
    u64 budget = 16 * m_fileSize + 64 * BlockSize;
    for (const Candidate& candidate : candidates) {
        if (candidate.size > budget)
            return false;
        budget -= candidate.size;
        if (LoadTables(candidate.offset, candidate.size))
            return true;
        if (m_readFailed)
            return false;
    }
    return false;
}

// Returns false if a stream's checksum is wrong or the disk can't read it.
bool Opener::IsIntact(const MftEntry& entry) {
    u32 crc = 0;
    for (u32 done = 0; done < entry.size;) {
        u32 size = std::min(BlockSize, entry.size - done);
        if (!m_archive.io.Read(m_buffer.data(), entry.offset + done, size))
            return false;
        crc = Crc32(crc, m_buffer.data(), size);
        done += size;
    }
    return crc == entry.crc;
}

// Returns false if a stream of the file is corrupt.
bool Opener::AreStreamsIntact(u32 head) {
    const ArchiveTable& table = m_archive.table;
    for (u32 stream = head; stream; stream = table[stream].next)
        if (!IsIntact(table[stream]))
            return false;
    return true;
}

// Called for each entry of the table, in order. Reports the steps from `firstStep` to the last one, spread evenly over
// the entries.
void Opener::ReportCheckProgress(u32 entry, u32 firstStep) {
    const u32 stepCount = m_totalSteps - firstStep;
    const u64 dueSteps = u64(entry) * stepCount / m_archive.table.Entries().size();
    const u32 reportedSteps = m_step - firstStep;       // ReportProgress increases `m_step`
    if (dueSteps >= reportedSteps)
        ReportProgress();
}

// Deletes files that have a corrupt stream. The file cache downloads them again.
void Opener::DeleteCorruptFiles() {
    ArchiveTable& table = m_archive.table;
    const u32 firstStep = m_step;
    for (u32 head = MFT_FIRST_FILE; head < table.Entries().size(); ++head) {
        ReportCheckProgress(head, firstStep);
        if (table.IsHead(head) && !AreStreamsIntact(head)) {
            m_archive.directory.RemoveFile(head);
            table.FreeFile(head);
        }
    }
}

} // namespace

Archive* ArchiveOpen(bool write, ArchiveIo& io, u64 fileSize, ArchiveProgressProc progress, bool verify) {
    auto archive = std::make_unique<Archive>(io);
    Opener opener(*archive, fileSize, progress);
    if (!opener.Open(verify))
        return write && opener.IsNew() ? ArchiveCreate(io) : nullptr;
    if (write && opener.WasRepaired()) {
        BeginChange(archive.get());
        Commit(archive.get());
    }
    return archive.release();
}
