#include "Base/Archive/DnBloat.h"
#include "Base/Archive/FcCache.h"
#include "Base/Archive/FcProtocol.h"
#include "Base/Platform/ExeTimer.h"
#include "Base/Platform/Prop.h"
#include "Base/compress/CmpApi.h"
#include "Base/rtl/Crc.h"
#include "Base/rtl/MissingFiles.h"
#include "Base/rtl/Log.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <optional>
#include <unordered_map>

// The store prepares received files and writes them into the archive: it decompresses and checks them, and converts
// them to the form in which the client reads them.
//
// A complete file has two ids in the archive: its file id and its version id, which is never the smaller one. When a
// newer version is requested, the old one is retired: the highest bit of its ids is set. Then it can't be opened any
// more, but the new version may arrive as a patch of it. Until a file is complete, it may be stored as received, under
// its version id, in a stream of its own and with a trailer.

namespace {

constexpr u32 RETIRED = 0x8000'0000;                        // set in the ids of retired versions
constexpr u8  CONTENT_STREAM = 0, RECEIVED_STREAM = 255;
constexpr u32 MIN_SWEPT_ID = 8'192;                         // FcArchiveSweep ignores files with smaller ids
constexpr u32 MIN_COMMIT_DELAY_MS = 250, TABLE_BYTES_PER_MS = 1'000;
constexpr u64 MAX_IN_MEMORY = 64 << 20;                     // bytes that wait to be prepared, or for the disk

using QueueKey = std::pair<u32, u32>;                       // inverted priority, then the order of arrival

struct Trailer {
    u32 checksum;
    u32 size;
    u32 storedSize;                             // 0: the data isn't compressed
};

struct File {
    FcVersion id;
    u32 baseId;                                 // the older version that a patch applies to, or 0
    Trailer trailer;
    std::vector<u8> data;                       // empty while it is only in the archive
    std::vector<u8> compressed;                 // as received, if it can be stored like that
    void* conversion = nullptr;                 // state of an unfinished conversion
    TArray<u8> converted;
    bool needsContext = false;                  // converting it requires the event context that started the cache
    bool isSlow = false;                        // converting it takes a long time, so it waits while the game runs
    bool isBusy = false;                        // being processed, without the lock
    u32  bytesInMemory = 0;                     // size as received
    QueueKey queueKey = {};
};

struct Store {
    ArchiveFile* archive = nullptr;
    PropTable* context = nullptr;
    FcMode mode;
    ExeTimer* worker = nullptr;
    std::unordered_map<u32, File> files;        // by version
    std::map<QueueKey, File*> queue;            // the most urgent first
    u32 arrivalCount = 0;
    u64 bytesInMemory = 0;
    bool isCommitDelayed = false;
    u32 lastCommitMs = 0, commitDelayMs = 0;    // time of the last commit, and how long the next one waits
};
Store& s = *new Store;

u32 GetPriority(const File& file) { return ~file.queueKey.first; }

// Adds a file to the queue, after all others of the same priority.
void Enqueue(File& file, u32 priority) {
    file.queueKey = {~priority, ++s.arrivalCount};
    s.queue[file.queueKey] = &file;
    ExeTimerSetTime(s.worker, 0);
}

// Sets how much of a file is in memory, and reports when there is space for new files again.
void SetBytesInMemory(File& file, u32 bytes) {
    const bool wasFull = FcArchiveIsFull();
    s.bytesInMemory = s.bytesInMemory - file.bytesInMemory + bytes;
    file.bytesInMemory = bytes;
    if (wasFull && !FcArchiveIsFull())
        FcOnStoreHasSpace();
}

// Removes a file that needs no more processing. `file` is invalid afterwards.
void Remove(File& file) {
    SetBytesInMemory(file, 0);
    s.queue.erase(file.queueKey);
    s.files.erase(file.id.versionId);
}

// Reads a whole stream of the archive.
class StoredStream {
public:
    StoredStream(u32 id, u8 stream) {
        if (ExeFileStreamOpen(s.archive, id, stream, ExeFileLoad, &m_stream) && m_stream)
            m_data = ExeFileStreamGetData(m_stream, &m_size);
    }
    ~StoredStream() {
        if (m_data)
            ExeFileDataRelease(m_data);
        ExeFileStreamRelease(&m_stream);
    }
    StoredStream(const StoredStream&) = delete;
    StoredStream& operator=(const StoredStream&) = delete;

    const u8* Data() const { return static_cast<const u8*>(m_data); }
    u32 Size() const { return m_size; }

private:
    ArchiveStream* m_stream = nullptr;
    void* m_data = nullptr;
    u32 m_size = 0;
};

void Write(u32 id, u8 stream, std::span<const u8> bytes, u32 flags) {
    ArchiveStream* openStream = nullptr;
    ExeFileStreamWrite(s.archive, id, stream, bytes.data(), u32(bytes.size()), flags, &openStream);
    ExeFileStreamRelease(&openStream);
}

// Returns the smallest and the largest id of the file that has this id, or false if there is none.
bool GetRange(u32 id, u32& smallest, u32& largest) { return ExeFileGetIdRange(s.archive, id, &smallest, &largest); }

// Returns true if the archive has the file in this version, ready for use.
bool IsComplete(const FcVersion& file) {
    u32 smallest, largest;
    return ExeFileStreamExists(s.archive, file.versionId, CONTENT_STREAM) &&
           GetRange(file.versionId, smallest, largest) && smallest == file.fileId && largest == file.versionId;
}

// Replaces an id with its retired form, so that the file can't be opened with it any more.
void Retire(u32 id) {
    ExeFileLinkId(s.archive, id | RETIRED, id);
    ExeFileDeleteId(s.archive, id);
}

// Deletes or retires one id of the file that is stored under `id`. Returns false if nothing is left to do. `file` is
// the requested version.
bool RetireNextId(const FcVersion& file, u32& id) {
    u32 smallest, largest;
    if (!GetRange(id, smallest, largest))
        return false;
    // The smallest id of a stored file is its file id, and the largest one is its version id.
    const bool belongsToOtherFile = (smallest & ~RETIRED) < file.fileId;
    if (belongsToOtherFile) {
        ExeFileDeleteId(s.archive, smallest);
        return true;
    }
    const bool isNewerVersion = (largest & ~RETIRED) > file.versionId;
    if (isNewerVersion) {
        ExeFileDeleteId(s.archive, largest);
        return true;
    }
    const bool isOutdated = smallest != file.versionId && !(smallest & RETIRED);
    if (isOutdated) {
        Retire(smallest);
        id = smallest | RETIRED;                        // the same file, whose old `id` may no longer exist
        return true;
    }
    // A retired version without content is useless, since a patch needs the content.
    const bool isUseless = (largest & RETIRED) && !ExeFileStreamExists(s.archive, largest, CONTENT_STREAM);
    if (isUseless)
        ExeFileDeleteId(s.archive, largest);
    return isUseless;
}

// Retires or deletes everything that the archive has under this id, except for the requested version. Retired ids are
// marked with RETIRED, and their file only serves as the base of a patch. Returns the retired version, or 0.
//
// RETIRED is the highest bit, so retired ids are always the largest. For example, if version 50 of file 10 is requested
// and the archive has version 40:
//
//     ids of the stored file          next step
//     10, 40                          retire 10
//     40, 10|RETIRED                  retire 40
//     10|RETIRED, 40|RETIRED          return 40
u32 RetireOldVersions(const FcVersion& file, u32 id) {
    while (RetireNextId(file, id)) {
    }
    u32 smallest, largest;
    if (!GetRange(id, smallest, largest) || !(largest & RETIRED))
        return 0;                                       // at most data of the requested version is left
    const u32 retiredVersion = largest & ~RETIRED;
    return retiredVersion < file.versionId ? retiredVersion : 0;
}

// The steps of processing a file. All of them are called without the lock.

// Stores a file as received, so that processing can continue later, even in the next run. If Decompress has already
// processed it, `data` has the content, and `compressed` the received bytes. A file that was a patch is stored
// uncompressed, since its received bytes are no longer there.
void StoreAsReceived(File& file) {
    const bool hasCompressedBytes = !file.compressed.empty();
    if (hasCompressedBytes)
        file.trailer.storedSize = u32(file.compressed.size());      // Decompress has set it to 0
    std::vector<u8> bytes = std::move(hasCompressedBytes ? file.compressed : file.data);
    bytes.resize((bytes.size() + 3) & ~size_t(3));      // aligns the trailer
    const auto* trailer = reinterpret_cast<const u8*>(&file.trailer);
    bytes.insert(bytes.end(), trailer, trailer + sizeof file.trailer);
    Write(file.id.versionId, RECEIVED_STREAM, bytes, ExeFileStoreRaw);
    file.data = file.compressed = {};
}

// Loads a file that StoreAsReceived has stored. Returns false if its data is invalid.
bool LoadAsReceived(File& file) {
    const StoredStream received(file.id.versionId, RECEIVED_STREAM);
    if (received.Size() <= sizeof(Trailer))
        return false;
    const u32 paddedSize = received.Size() - u32(sizeof(Trailer));
    std::memcpy(&file.trailer, received.Data() + paddedSize, sizeof(Trailer));
    const bool isCompressed = file.trailer.storedSize != 0;
    const u32 size = isCompressed ? file.trailer.storedSize : file.trailer.size;
    if (!size || size > paddedSize || file.trailer.size > FcMaxFileSize)
        return false;
    file.data.assign(received.Data(), received.Data() + size);
    return true;
}

// Deletes a file from the archive under both of its ids, whether they are retired or not.
void DeleteFile(const FcVersion& file) {
    for (u32 id : {file.versionId, file.fileId}) {
        ExeFileDeleteId(s.archive, id);
        ExeFileDeleteId(s.archive, id | RETIRED);
    }
}

// Deletes from the archive the files that the new dependency list no longer contains.
void RemoveUnlisted(const StoredStream& oldList, const std::vector<u8>& newList) {
    TArray<FcVersion> oldFiles, newFiles;
    if (FcDepParsePairs(oldList.Size(), oldList.Data(), oldFiles) ||
        FcDepParsePairs(u32(newList.size()), newList.data(), newFiles))
        return;
    std::vector<u32> newFileIds;
    for (const FcVersion& file : newFiles)
        newFileIds.push_back(file.fileId);
    std::ranges::sort(newFileIds);
    for (const FcVersion& file : oldFiles)
        if (!std::ranges::binary_search(newFileIds, file.fileId))
            DeleteFile(file);
}

// Decompresses a file, or applies a patch to the older version. Returns false if the data is corrupt. If the file is a
// patched dependency list, also deletes from the archive the files that are no longer listed.
bool Decompress(File& file) {
    const bool isCompressed = file.trailer.storedSize != 0;
    if (!isCompressed)
        return true;
    if (file.trailer.storedSize > file.trailer.size)
        return false;
    // The older version that a patch applies to. If there is none, `baseId` is 0, and no file has that id.
    const StoredStream base(file.baseId | RETIRED, CONTENT_STREAM);
    const bool isPatch = base.Size() != 0;
    std::vector<u8> content(file.trailer.size);
    if (!CmpDecompress(content.data(), u32(content.size()), file.data.data(), u32(file.data.size()), base.Data(),
                       base.Size()))
        return false;
    // The checksum covers the content, followed by the version's id.
    const u32 contentChecksum = Crc32(0, content.data(), content.size());
    if (Crc32(contentChecksum, &file.id.versionId, 4) != file.trailer.checksum)
        return false;
    if (isPatch && file.id.fileId == FcListFile)
        RemoveUnlisted(base, content);
    if (!isPatch)
        file.compressed = std::move(file.data);         // so that WriteContent needn't compress the content again
    file.data = std::move(content);
    file.trailer.storedSize = 0;                        // `data` isn't compressed any more
    return true;
}

// Does one step of a conversion, or the whole conversion if `state` is null. If that fails, returns false, and the file
// is stored as received: its checksum was right, so every server would send the same data.
bool ConvertStep(File& file, void** state) {
    const auto [versionId, fileId] = file.id;
    if (DnBloatConvert(versionId, u32(file.data.size()), file.data.data(), file.converted, state))
        return true;
    LogPrintf(LOG_ERROR, "File %#x:%#x can't be converted; it is stored as received", versionId, fileId);
    file.converted.Clear();
    return false;
}

// Converts a file to the form in which the client reads it. With `inSteps`, each call does one step, and the conversion
// is complete when `file.conversion` is null. Otherwise the call completes the conversion, even one that has begun in
// steps.
void Convert(File& file, bool inSteps) {
    const bool hasBegun = file.conversion != nullptr;
    // Converters may write parts of the file into streams of their own. So before the first step, delete what is stored
    // under the version's id, such as the file as received.
    if (!hasBegun)
        ExeFileDeleteId(s.archive, file.id.versionId);

    if (inSteps) {
        ConvertStep(file, &file.conversion);
    } else if (!hasBegun) {
        ConvertStep(file, nullptr);
    } else {
        // A conversion that has begun in steps can only be completed in steps.
        while (file.conversion)
            if (!ConvertStep(file, &file.conversion))
                return;
    }
}

// Writes a processed file's content into the archive. Compressing takes longer than all other steps, so data that the
// server has compressed is stored as it is.
void WriteContent(const File& file) {
    constexpr u32 compress = 0;                         // the flags of a write that compresses the data
    const u32 versionId = file.id.versionId, size = u32(file.data.size()), compressedSize = u32(file.compressed.size());

    // A converted file differs from what the server has compressed.
    if (!file.converted.IsEmpty())
        return Write(versionId, CONTENT_STREAM, {file.converted.Data(), file.converted.Count()}, compress);

    // The server sent the file uncompressed or as a patch.
    if (!compressedSize)
        return Write(versionId, CONTENT_STREAM, file.data, compress);

    // The server's compression doesn't save any space in the archive, and neither would a new one.
    constexpr u32 trailerSize = 8;                      // of compressed data in the archive
    if (compressedSize + trailerSize > size)
        return Write(versionId, CONTENT_STREAM, file.data, ExeFileStoreRaw);

    ArchiveStream* openStream = nullptr;
    ExeFileStreamWriteCompressed(s.archive, versionId, CONTENT_STREAM, file.compressed.data(), compressedSize, size,
                                 &openStream);
    ExeFileStreamRelease(&openStream);
}

// Writes a converted file in place of its older versions.
void Publish(const File& file) {
    const auto [versionId, fileId] = file.id;
    WriteContent(file);
    u32 smallest, largest;
    while (GetRange(fileId | RETIRED, smallest, largest) && largest > versionId)
        ExeFileDeleteId(s.archive, largest);            // the retired version
    ExeFileLinkId(s.archive, fileId, versionId);
    FileMarkArrived(fileId);
}

// Loads a file that is only in the archive, decompresses it, and determines how it has to be converted. Returns false
// if its data is corrupt.
bool PrepareConversion(File& file) {
    if (file.data.empty() && !LoadAsReceived(file))
        return false;
    if (!Decompress(file))
        return false;
    const u32 conversion = DnBloatNeedsContext(u32(file.data.size()), file.data.data());
    file.needsContext = conversion & DnBloatInContext;
    file.isSlow = conversion & DnBloatIsSlow;
    return true;
}

// Called when a slow conversion has to wait because the game is running. That may take a long time, so the file is only
// kept in memory if it is needed urgently.
void Postpone(File& file, u32 priority, bool isInArchive) {
    if (priority >= FcUrgent)
        return;
    if (!isInArchive)
        StoreAsReceived(file);
    file.data = file.compressed = {};
}

enum class Outcome { StoredAsReceived, Pending, Corrupt, Finished };

// Processes a file as far as possible for now. Some files can only be converted in the event context that started the
// cache: `isInContext` is true if this is called there.
Outcome Process(File& file, const FcMode& mode, u32 priority, bool isInContext) {
    if (priority < mode.lowestPriority && !file.conversion) {       // a conversion that has begun is completed
        StoreAsReceived(file);
        return Outcome::StoredAsReceived;
    }
    const bool isInArchive = file.data.empty();         // PrepareConversion loads the data in this case
    if (!PrepareConversion(file))
        return Outcome::Corrupt;

    if (file.isSlow && mode.isThrottled) {
        Postpone(file, priority, isInArchive);
        return Outcome::Pending;
    }
    if (file.needsContext && !isInContext)
        return Outcome::Pending;                        // FcArchiveStep continues with it

    Convert(file, mode.isThrottled);
    if (file.conversion)
        return Outcome::Pending;
    Publish(file);
    return Outcome::Finished;
}

// Returns the most urgent file that can be processed now, or null.
File* FindNextFile(bool isInContext) {
    for (const auto& [key, file] : s.queue) {
        const bool isUrgent = GetPriority(*file) >= s.mode.lowestPriority;
        if (file->isBusy || (!isUrgent && file->data.empty()))
            continue;
        if (file->needsContext == isInContext && !(file->isSlow && s.mode.isThrottled))
            return file;
    }
    return nullptr;
}

// Commits all changes so far, and leaves automatic commits off. The archive commits whenever they are switched on or
// off, even if they are off already.
void CommitAndTurnOffAutoCommit() { ExeFileSetAutoCommit(s.archive, false); }

// Commits all changes so far, unless the last commit was less than `commitDelayMs` ago. Each commit writes the
// archive's whole tables, which are large if it has many files, so files that arrive shortly after each other share a
// commit. A crash loses only the files since the last commit.
void CommitIfDue(std::unique_lock<std::mutex>& lock) {
    const u32 nowMs = ExeTimeGetMs();
    if (s.isCommitDelayed && nowMs - s.lastCommitMs < s.commitDelayMs)
        return;
    s.isCommitDelayed = true;
    s.lastCommitMs = nowMs;
    s.commitDelayMs = std::max(MIN_COMMIT_DELAY_MS, ExeFileGetTableSize(s.archive) / TABLE_BYTES_PER_MS);
    ExeTimerSetTime(s.worker, s32(s.commitDelayMs), ExeTimerOnlyEarlier);       // to end the delay if no files arrive
    lock.unlock();
    CommitAndTurnOffAutoCommit();
    lock.lock();
}

// Makes commits automatic again if the delay is over. Returns the remaining milliseconds, or 0.
u32 EndCommitDelay() {
    const std::lock_guard guard(FcLock);
    if (!s.isCommitDelayed)
        return 0;
    const u32 elapsedMs = ExeTimeGetMs() - s.lastCommitMs;
    if (elapsedMs < s.commitDelayMs)
        return s.commitDelayMs - elapsedMs;
    s.isCommitDelayed = false;
    ExeFileSetAutoCommit(s.archive, true);
    return 0;
}

// Processes the next file. Returns nothing if no file can be processed now.
std::optional<Outcome> ProcessNextFile(bool isInContext) {
    std::unique_lock lock(FcLock);
    File* file = FindNextFile(isInContext);
    if (!file)
        return {};
    const FcMode mode = s.mode;
    const u32 priority = GetPriority(*file);

    // Release the lock while the file is processed, since that can take a long time.
    file->isBusy = true;
    CommitIfDue(lock);
    lock.unlock();
    const Outcome outcome = Process(*file, mode, priority, isInContext);
    lock.lock();
    file->isBusy = false;

    if (file->data.empty())
        SetBytesInMemory(*file, 0);
    if (outcome == Outcome::Pending || outcome == Outcome::StoredAsReceived)
        return outcome;
    const u32 versionId = file->id.versionId;
    Remove(*file);
    if (outcome == Outcome::Finished) {
        FcOnStored(versionId);
    } else {
        ExeFileDeleteId(s.archive, versionId);
        FcReportCorrupt(versionId);
    }
    return outcome;
}

// Processes a file, and returns the milliseconds until the next call.
s32 OnWorkerTimer(void*) {
    constexpr s32 pauseMs = 10;
    if (ExeFileGetBytesInTransit() >= MAX_IN_MEMORY)
        return pauseMs;                                 // the disk can't keep up
    if (!ProcessNextFile(false)) {
        const u32 remainingMs = EndCommitDelay();
        return remainingMs ? s32(remainingMs) : ExeTimerNever;
    }
    const std::lock_guard guard(FcLock);
    return s.mode.isThrottled ? 1 : 0;                  // leaves some time to the game
}

}  // namespace

void FcArchiveInit(HArchive archive) {
    s.archive = FileGetBacking(archive);
    s.context = PropGetThreadTable();
    ExeTimerCreate(s.worker, OnWorkerTimer, ExeTimerNever, nullptr, nullptr);
}

void FcArchiveShutdown() {
    ExeTimerDestroy(s.worker, ExeTimerWait);
    for (auto& [versionId, file] : s.files) {
        // A conversion that has begun can only be ended by completing it. Its result isn't used, since the file is
        // stored as received.
        if (file.conversion)
            Convert(file, false);
        if (!file.data.empty())
            StoreAsReceived(file);
    }
    ExeFileSetAutoCommit(s.archive, true);
    s = {};
}

bool FcArchiveStep() {
    ASSERT(PropGetThreadTable() == s.context);
    return ProcessNextFile(true) == Outcome::Finished;
}

// If the file has to be downloaded, this also prepares the archive for it: see FcCache.h.
FcStoreState FcArchiveCheck(const FcVersion& file, u32 priority, u32* baseId) {
    *baseId = 0;
    if (const auto arrived = s.files.find(file.versionId); arrived != s.files.end()) {
        const u32 oldPriority = GetPriority(arrived->second);
        FcArchiveSetPriority(file.versionId, std::max(priority, oldPriority));
        return FcStoreState::Arrived;
    }
    if (IsComplete(file))
        return FcStoreState::Complete;
    *baseId = RetireOldVersions(file, file.fileId);
    if (!*baseId)
        *baseId = RetireOldVersions(file, file.fileId | RETIRED);       // a version that was retired earlier
    if (!ExeFileStreamExists(s.archive, file.versionId, RECEIVED_STREAM))
        return FcStoreState::Missing;

    // The file was stored as received, maybe in an earlier run. Continue to process it.
    File& stored = s.files[file.versionId];
    stored = {file, *baseId};
    Enqueue(stored, priority);
    return FcStoreState::Arrived;
}

void FcArchiveDeliver(const FcVersion& file, u32 baseId, u32 priority, FcDelivery&& delivery) {
    const Trailer trailer = {delivery.checksum, delivery.size, delivery.storedSize};
    File& arrived = s.files[file.versionId];
    arrived = {file, baseId, trailer, std::move(delivery.data)};
    SetBytesInMemory(arrived, u32(arrived.data.size()));
    Enqueue(arrived, priority);
}

bool FcArchiveHasFile(const FcVersion& file) {
    return IsComplete(file) || ExeFileStreamExists(s.archive, file.versionId, RECEIVED_STREAM);
}
bool FcArchiveIsOutdated(u32 fileId) { return ExeFileStreamExists(s.archive, fileId | RETIRED, CONTENT_STREAM); }
bool FcArchiveIsFull() { return s.bytesInMemory >= MAX_IN_MEMORY; }

void FcArchiveSetPriority(u32 versionId, u32 priority) {
    const auto found = s.files.find(versionId);
    if (found == s.files.end() || GetPriority(found->second) == priority)
        return;
    s.queue.erase(found->second.queueKey);
    Enqueue(found->second, priority);
}

void FcArchiveSetMode(const FcMode& mode) {
    s.mode = mode;
    ExeTimerSetTime(s.worker, 0);
}

// Returns true if the dependency list has a different version of the stream's file. The smallest id of a complete file
// is its file id, and the largest is its version id. `listedVersions` maps file ids to version ids.
static bool IsOutdated(const ArchiveStreamInfo& stream, const std::unordered_map<u32, u32>& listedVersions) {
    const u32 fileId = stream.smallestId, versionId = stream.largestId;
    const bool isRetired = fileId & RETIRED;
    if (fileId < MIN_SWEPT_ID || isRetired)
        return false;
    const auto listed = listedVersions.find(fileId);
    return listed != listedVersions.end() && listed->second != versionId;
}

// Retires files whose stored version isn't the listed one.
void FcArchiveSweep() {
    TArray<FcVersion> listed;
    FcDepListAll(listed);
    std::unordered_map<u32, u32> listedVersions;
    for (const FcVersion& file : listed)
        listedVersions[file.fileId] = file.versionId;

    TArray<ArchiveStreamInfo> streams;
    ExeFileListStreams(s.archive, streams);
    ExeFileSetAutoCommit(s.archive, false);             // one commit for all changes
    for (const ArchiveStreamInfo& stream : streams) {
        const u32 fileId = stream.smallestId, versionId = stream.largestId;
        // A stream no longer exists if its file was retired because of another stream.
        if (!IsOutdated(stream, listedVersions) || !ExeFileStreamExists(s.archive, fileId, stream.stream))
            continue;
        // Retire both ids, since the file could still be opened with the other one.
        Retire(fileId);
        if (versionId != fileId && !(versionId & RETIRED))
            Retire(versionId);
    }
    const std::lock_guard guard(FcLock);
    ExeFileSetAutoCommit(s.archive, !s.isCommitDelayed);
}

FcDepError FcArchiveReadList(u32 versionId) {
    FcDepError error;
    {
        const StoredStream list(versionId, CONTENT_STREAM);     // has to be closed before the list is deleted
        error = FcDepParse(list.Size(), list.Data());
    }
    if (error) {
        FcDepClear();
        ExeFileDeleteId(s.archive, versionId);
        ExeFileDeleteId(s.archive, FcListFile);
    }
    return error;
}
