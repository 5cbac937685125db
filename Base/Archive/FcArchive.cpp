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

// Brings what has arrived into the archive: unpacked, checked, and in the form in which the client reads it.
//
// A finished file has two ids there, its file id and its version id, which is never the smaller one. When a newer
// version is wanted, the ids of the old one get the highest bit: nobody opens it any more, but the new one may come as
// a patch of it. Until a file is finished it may lie under its version id as it came, in a stream of its own and with a
// trailer.

namespace {

constexpr u32 RETIRED = 0x8000'0000;
constexpr u8  CONTENT = 0, AS_IT_CAME = 255;    // streams
constexpr u32 FIRST_SWEPT = 8'192;              // smaller ids are never withdrawn
constexpr u32 SHORTEST_HOLD_MS = 250, TABLES_PER_MS = 1'000;    // bytes
constexpr u64 MOST_IN_MEMORY = 64 << 20;        // of what waits for its preparation, and of what waits for the disk

struct Trailer {
    u32 checksum;
    u32 size;
    u32 storedSize;                             // 0: the data is unpacked
};

struct File {
    FcVersion id;
    u32 baseId;
    Trailer trailer;
    std::vector<u8> data;                       // none while it lies in the archive
    std::vector<u8> packed;                     // as it came, when it can be stored like that
    void* conversion = nullptr;                 // under way
    TArray<u8> converted;
    bool needsContext = false;
    bool isHeavy = false;
    bool isBusy = false;                        // somebody works on it, without the lock
    u32  inMemory = 0;                          // bytes as they came
    std::pair<u32, u32> place = {};             // in the queue
};

struct Store {
    ArchiveFile* archive = nullptr;
    PropTable* context = nullptr;
    FcMode mode;
    ExeTimer* worker = nullptr;
    std::unordered_map<u32, File> files;        // by version
    std::map<std::pair<u32, u32>, File*> queue; // the most urgent first, then in the order of their arrival
    u32 arrivals = 0;
    u64 inMemory = 0;
    bool holdsCommits = false;
    u32 committedMs = 0, holdMs = 0;
};
Store& s = *new Store;

u32 PriorityOf(const File& file) { return ~file.place.first; }

void Enqueue(File& file, u32 priority) {
    file.place = {~priority, ++s.arrivals};
    s.queue[file.place] = &file;
    ExeTimerSetTime(s.worker, 0);
}

void SetInMemory(File& file, u32 bytes) {
    const bool wasFull = FcArchiveIsFull();
    s.inMemory -= std::exchange(file.inMemory, bytes);
    s.inMemory += bytes;
    if (wasFull && !FcArchiveIsFull())
        FcOnRoom();
}

void Remove(File& file) {
    SetInMemory(file, 0);
    s.queue.erase(file.place);
    s.files.erase(file.id.versionId);
}

// A stream of the archive, read whole.
class Content {
public:
    Content(u32 id, u8 stream) {
        if (ExeFileStreamOpen(s.archive, id, stream, ExeFileLoad, &m_stream) && m_stream)
            m_data = ExeFileStreamGetData(m_stream, &m_size);
    }
    ~Content() {
        if (m_data)
            ExeFileDataRelease(m_data);
        ExeFileStreamRelease(&m_stream);
    }
    Content(const Content&) = delete;
    Content& operator=(const Content&) = delete;

    const u8* Data() const { return static_cast<const u8*>(m_data); }
    u32 Size() const { return m_size; }

private:
    ArchiveStream* m_stream = nullptr;
    void* m_data = nullptr;
    u32 m_size = 0;
};

void Write(u32 id, u8 stream, std::span<const u8> bytes, u32 flags) {
    ArchiveStream* held = nullptr;
    ExeFileStreamWrite(s.archive, id, stream, bytes.data(), u32(bytes.size()), flags, &held);
    ExeFileStreamRelease(&held);
}

bool GetRange(u32 id, u32& smallest, u32& largest) { return ExeFileGetIdRange(s.archive, id, &smallest, &largest); }

bool IsComplete(const FcVersion& file) {
    u32 smallest, largest;
    return ExeFileStreamExists(s.archive, file.versionId, CONTENT) && GetRange(file.versionId, smallest, largest) &&
        smallest == file.fileId && largest == file.versionId;
}

void Retire(u32 id) {
    ExeFileLinkId(s.archive, id | RETIRED, id);
    ExeFileDeleteId(s.archive, id);
}

// Withdraws what the archive has under this id of another version, and returns the version for which a patch will do.
u32 WithdrawOld(const FcVersion& file, u32 id) {
    u32 smallest, largest;
    while (GetRange(id, smallest, largest)) {
        const u32 first = smallest & ~RETIRED, last = largest & ~RETIRED;
        if (first < file.fileId) {
            ExeFileDeleteId(s.archive, smallest);
        } else if (last > file.versionId) {
            ExeFileDeleteId(s.archive, largest);
        } else if (smallest != file.versionId && !(smallest & RETIRED)) {
            Retire(smallest);
            id = smallest | RETIRED;
        } else if (!(largest & RETIRED)) {
            return 0;                                   // only what came of the wanted version itself
        } else if (!ExeFileStreamExists(s.archive, largest, CONTENT)) {
            ExeFileDeleteId(s.archive, largest);
        } else {
            return last < file.versionId ? last : 0;
        }
    }
    return 0;
}

// The steps of one file, without the lock

// As it came, so that the next run can go on with it.
void Keep(File& file) {
    if (!file.packed.empty())
        file.trailer.storedSize = u32(file.packed.size());
    std::vector<u8> bytes = std::move(file.packed.empty() ? file.data : file.packed);
    bytes.resize((bytes.size() + 3) & ~size_t(3));
    const auto* trailer = reinterpret_cast<const u8*>(&file.trailer);
    bytes.insert(bytes.end(), trailer, trailer + sizeof file.trailer);
    Write(file.id.versionId, AS_IT_CAME, bytes, ExeFileStoreRaw);
    file.data = file.packed = {};
}

bool Load(File& file) {
    const Content kept(file.id.versionId, AS_IT_CAME);
    if (kept.Size() <= sizeof(Trailer))
        return false;
    const u32 room = kept.Size() - u32(sizeof(Trailer));
    std::memcpy(&file.trailer, kept.Data() + room, sizeof(Trailer));
    const u32 size = file.trailer.storedSize ? file.trailer.storedSize : file.trailer.size;
    if (!size || size > room || file.trailer.size > FcMaxFileSize)
        return false;
    file.data.assign(kept.Data(), kept.Data() + size);
    return true;
}

// Files that the new dependency list has no more go from the archive.
void RemoveUnlisted(const Content& oldList, const std::vector<u8>& newList) {
    TArray<FcVersion> before, now;
    if (FcDepParsePairs(oldList.Size(), oldList.Data(), before) ||
        FcDepParsePairs(u32(newList.size()), newList.data(), now))
        return;
    std::vector<u32> listed;
    for (const FcVersion& file : now)
        listed.push_back(file.fileId);
    std::ranges::sort(listed);
    for (const FcVersion& file : before)
        if (!std::ranges::binary_search(listed, file.fileId))
            for (u32 id : {file.versionId, file.fileId})
                for (u32 bit : {0u, RETIRED})
                    ExeFileDeleteId(s.archive, id | bit);
}

bool Unpack(File& file) {
    if (!file.trailer.storedSize)
        return true;
    if (file.trailer.storedSize > file.trailer.size)
        return false;
    const Content base(file.baseId | RETIRED, CONTENT);
    std::vector<u8> bytes(file.trailer.size);
    if (!CmpDecompress(bytes.data(), u32(bytes.size()), file.data.data(), u32(file.data.size()), base.Data(),
                       base.Size()) ||
        Crc32(Crc32(0, bytes.data(), bytes.size()), &file.id.versionId, 4) != file.trailer.checksum)
        return false;
    if (file.id.fileId == FcListFile && base.Size())
        RemoveUnlisted(base, bytes);
    if (!base.Size())
        file.packed = std::move(file.data);
    file.data = std::move(bytes);
    file.trailer.storedSize = 0;
    return true;
}

// The form in which the client reads it, of which a converter may write parts into streams of their own. Finished when
// nothing is left under way. What can't be converted is stored as it came: its checksum was right, so that every server
// would send the same.
void Convert(File& file, bool inSteps) {
    const auto [versionId, fileId] = file.id;
    if (!file.conversion)
        ExeFileDeleteId(s.archive, versionId);
    void** state = inSteps || file.conversion ? &file.conversion : nullptr;
    do {
        if (DnBloatConvert(versionId, u32(file.data.size()), file.data.data(), file.converted, state))
            continue;
        LogPrintf(LOG_ERROR, "File %#x:%#x can't be expanded", versionId, fileId);
        file.converted.Clear();
        return;
    } while (!inSteps && file.conversion);
}

// Packing takes longer than everything else, so what the server has done of it is kept.
void WriteContent(const File& file) {
    const u32 versionId = file.id.versionId, size = u32(file.data.size()), packedSize = u32(file.packed.size());
    if (!file.converted.IsEmpty())
        return Write(versionId, CONTENT, {file.converted.Data(), file.converted.Count()}, 0);
    constexpr u32 trailerSize = 8;
    if (!packedSize || packedSize + trailerSize > size)
        return Write(versionId, CONTENT, file.data, packedSize ? u32(ExeFileStoreRaw) : 0);
    ArchiveStream* held = nullptr;
    ExeFileStreamWritePacked(s.archive, versionId, CONTENT, file.packed.data(), packedSize, size, &held);
    ExeFileStreamRelease(&held);
}

void Publish(const File& file) {
    const auto [versionId, fileId] = file.id;
    WriteContent(file);
    for (u32 smallest, largest; GetRange(fileId | RETIRED, smallest, largest) && largest > versionId;)
        ExeFileDeleteId(s.archive, largest);
    ExeFileLinkId(s.archive, fileId, versionId);
    FileMarkArrived(fileId);
}

enum class Step { Kept, Waits, Corrupt, Finished };

Step Work(File& file, const FcMode& mode, u32 priority, bool isInContext) {
    const bool isUrgent = priority >= mode.lowestPriority, isWanted = priority >= FcUrgent;
    if (!isUrgent && !file.conversion) {                // what has begun is finished
        Keep(file);
        return Step::Kept;
    }
    const bool isKept = file.data.empty();
    if (isKept && !Load(file))
        return Step::Corrupt;
    if (!Unpack(file))
        return Step::Corrupt;
    const u32 bits = DnBloatNeedsContext(u32(file.data.size()), file.data.data());
    file.needsContext = bits & 1;
    file.isHeavy = bits & 2;
    if (file.isHeavy && mode.isThrottled && !isWanted) {
        if (!isKept)
            Keep(file);                                 // it may wait for long
        file.data = file.packed = {};
    }
    if ((file.needsContext && !isInContext) || (file.isHeavy && mode.isThrottled))
        return Step::Waits;
    Convert(file, mode.isThrottled);
    if (file.conversion)
        return Step::Waits;
    Publish(file);
    return Step::Finished;
}

// The first file on which something can be done now.
File* FindWork(bool isInContext) {
    for (const auto& [place, file] : s.queue) {
        const bool isUrgent = PriorityOf(*file) >= s.mode.lowestPriority;
        if (file->isBusy || (!isUrgent && file->data.empty()))
            continue;
        if (file->needsContext == isInContext && !(file->isHeavy && s.mode.isThrottled))
            return file;
    }
    return nullptr;
}

// A commit writes the archive's whole tables, which are large when it has many files. So those that come share one, and
// a crash costs only what came since.
void HoldCommits(std::unique_lock<std::mutex>& lock) {
    const u32 nowMs = ExeTimeGetMs();
    if (s.holdsCommits && nowMs - s.committedMs < s.holdMs)
        return;
    s.holdsCommits = true;
    s.committedMs = nowMs;
    s.holdMs = std::max(SHORTEST_HOLD_MS, ExeFileGetTableSize(s.archive) / TABLES_PER_MS);
    ExeTimerSetTime(s.worker, s32(s.holdMs), ExeTimerOnlyEarlier);      // it ends this, also when nothing more comes
    lock.unlock();
    ExeFileSetAutoCommit(s.archive, false);             // commits what there is
    lock.lock();
}

// How long until they end; 0: they have.
u32 EndHolding() {
    const std::lock_guard guard(FcLock);
    const u32 heldMs = ExeTimeGetMs() - s.committedMs;
    if (s.holdsCommits && heldMs < s.holdMs)
        return s.holdMs - heldMs;
    if (std::exchange(s.holdsCommits, false))
        ExeFileSetAutoCommit(s.archive, true);
    return 0;
}

// Nothing when there is no work.
std::optional<Step> DoWork(bool isInContext) {
    std::unique_lock lock(FcLock);
    File* file = FindWork(isInContext);
    if (!file)
        return {};
    const FcMode mode = s.mode;
    const u32 priority = PriorityOf(*file);
    file->isBusy = true;
    HoldCommits(lock);
    lock.unlock();
    const Step step = Work(*file, mode, priority, isInContext);
    lock.lock();
    file->isBusy = false;
    if (file->data.empty())
        SetInMemory(*file, 0);
    if (step == Step::Waits || step == Step::Kept)
        return step;
    const u32 versionId = file->id.versionId;
    Remove(*file);
    if (step == Step::Finished) {
        FcOnStored(versionId);
    } else {
        ExeFileDeleteId(s.archive, versionId);
        FcReportCorrupt(versionId);
    }
    return step;
}

s32 OnWorker(void*) {
    constexpr s32 pauseMs = 10;
    if (ExeFileGetBytesUnderWay() >= MOST_IN_MEMORY)
        return pauseMs;
    if (!DoWork(false)) {
        const u32 ms = EndHolding();
        return ms ? s32(ms) : ExeTimerNever;
    }
    const std::lock_guard guard(FcLock);
    return s.mode.isThrottled ? 1 : 0;
}

}  // namespace

void FcArchiveInit(HArchive archive) {
    s.archive = FileGetBacking(archive);
    s.context = PropGetThreadTable();
    ExeTimerCreate(s.worker, OnWorker, ExeTimerNever, nullptr, nullptr);
}

void FcArchiveShutdown() {
    ExeTimerDestroy(s.worker, ExeTimerWait);
    for (auto& [versionId, file] : s.files) {
        if (file.conversion)
            Convert(file, false);                       // frees what it holds
        if (!file.data.empty())
            Keep(file);
    }
    ExeFileSetAutoCommit(s.archive, true);
    s = {};
}

bool FcArchiveStep() {
    ASSERT(PropGetThreadTable() == s.context);
    return DoWork(true) == Step::Finished;
}

FcHeld FcArchiveCheck(const FcVersion& file, u32 priority, u32* baseId) {
    *baseId = 0;
    if (s.files.contains(file.versionId)) {
        FcArchiveSetPriority(file.versionId, std::max(priority, PriorityOf(s.files.at(file.versionId))));
        return FcHeld::Arrived;
    }
    if (IsComplete(file))
        return FcHeld::Complete;
    *baseId = WithdrawOld(file, file.fileId);
    if (!*baseId)
        *baseId = WithdrawOld(file, file.fileId | RETIRED);
    if (!ExeFileStreamExists(s.archive, file.versionId, AS_IT_CAME))
        return FcHeld::No;
    File& kept = s.files[file.versionId] = {file, *baseId};
    Enqueue(kept, priority);
    return FcHeld::Arrived;
}

void FcArchiveDeliver(const FcVersion& file, u32 baseId, u32 priority, FcDelivery&& delivery) {
    const Trailer trailer = {delivery.checksum, delivery.size, delivery.storedSize};
    File& arrived = s.files[file.versionId] = {file, baseId, trailer, std::move(delivery.data)};
    SetInMemory(arrived, u32(arrived.data.size()));
    Enqueue(arrived, priority);
}

bool FcArchiveHas(const FcVersion& file) {
    return IsComplete(file) || ExeFileStreamExists(s.archive, file.versionId, AS_IT_CAME);
}
bool FcArchiveIsOutdated(u32 fileId) { return ExeFileStreamExists(s.archive, fileId | RETIRED, CONTENT); }
bool FcArchiveIsFull() { return s.inMemory >= MOST_IN_MEMORY; }

void FcArchiveSetPriority(u32 versionId, u32 priority) {
    const auto found = s.files.find(versionId);
    if (found == s.files.end() || PriorityOf(found->second) == priority)
        return;
    s.queue.erase(found->second.place);
    Enqueue(found->second, priority);
}

void FcArchiveSetMode(const FcMode& mode) {
    s.mode = mode;
    ExeTimerSetTime(s.worker, 0);
}

void FcArchiveSweep() {
    TArray<FcVersion> listed;
    FcDepListAll(listed);
    std::unordered_map<u32, u32> versions;
    for (const FcVersion& file : listed)
        versions[file.fileId] = file.versionId;
    TArray<ArchiveStreamInfo> streams;
    ExeFileListStreams(s.archive, streams);
    ExeFileSetAutoCommit(s.archive, false);
    for (const ArchiveStreamInfo& stream : streams) {
        const u32 fileId = stream.smallestId;
        if (fileId < FIRST_SWEPT || fileId & RETIRED || !ExeFileStreamExists(s.archive, fileId, stream.stream))
            continue;
        const auto found = versions.find(fileId);
        if (found == versions.end() || found->second == stream.largestId)
            continue;
        Retire(fileId);
        if (stream.largestId != fileId && !(stream.largestId & RETIRED))
            Retire(stream.largestId);
    }
    const std::lock_guard guard(FcLock);
    ExeFileSetAutoCommit(s.archive, !s.holdsCommits);
}

FcDepError FcArchiveReadList(u32 versionId) {
    FcDepError error;
    {
        const Content list(versionId, CONTENT);
        error = FcDepParse(list.Size(), list.Data());
    }
    if (error) {
        FcDepClear();
        ExeFileDeleteId(s.archive, versionId);
        ExeFileDeleteId(s.archive, FcListFile);
    }
    return error;
}
