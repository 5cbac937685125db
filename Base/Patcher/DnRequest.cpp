#include "Base/Patcher/DnRequest.h"

#include "Base/Patcher/DnPatcher.h"
#include "Base/Platform/ExeTime.h"
#include "Base/Platform/OsSystemInfo.h"
#include "Base/rtl/MissingFiles.h"
#include "Game/Const/ConstManifest.h"

#include <algorithm>
#include <list>
#include <optional>
#include <unordered_map>
#include <vector>

namespace {

constexpr u32 KEEP_FLAGS = DN_KEEP | DN_KEEP_FOR_MAP;   // requests with one of these are interrupted by DnSetSuspended
constexpr u32 FLUSH_INTERVAL_MS = 5'000;    // between commits while the progress of downloads is tracked

// The priorities of requests that nothing is waiting for. The higher priorities are values of FileUse.
constexpr u32 PRIORITY_LOW = 0, PRIORITY_NORMAL = 1, PRIORITY_ABOVE_NORMAL = FILE_USE_SOUND;

// A request with one of KEEP_FLAGS. DnSetSuspended(true) interrupts it, and DnSetSuspended(false) makes it again.
struct KeptRequest {
    std::vector<u32> fileIds;
    u32 flags;
    u32 request;                            // id, or 0 while it is interrupted
};

// A file that is or was missing while the game needed it.
struct MissingFile {
    u32 priority;                           // 0: not requested yet, or not needed any more
    u32 request;                            // id
};

struct Requests {
    DnMode mode = DnMode::Start;
    std::vector<u32> batch;
    u32 batchFlags = 0;
    std::unordered_map<u32, MissingFile> missingFiles;      // by file id
    std::list<KeptRequest> kept;
    bool isSuspended = false;
    bool isActive = false;
    std::optional<u32> remainingStart;      // in the list of all files: those from here on haven't been requested
    std::vector<DnLoadedProc> loadedCallbacks, idleCallbacks;
    std::vector<DnLoadedProc> callbacksToRun;               // by CallAndRemove, from the last to the first

    bool isTracking = false;
    bool moreWillFollow = false;            // until a request with DN_LAST
    bool isLowForbidden = false;            // DN_LOW isn't allowed, since the progress would include these files
    DnProgress progress;
    u32 flushedMs = 0;
};
Requests s;

bool IsPlaying(DnMode mode) { return mode != DnMode::Start && mode != DnMode::Loading; }

// Requests files from the file cache. Returns the request's id, or 0 if it has to wait because of DnSetSuspended.
u32 Request(const std::vector<u32>& fileIds, u32 flags) {
    const bool isInterruptible = flags & KEEP_FLAGS;        // such requests are kept, so they can be made again later
    if (flags & DN_LOW)
        ASSERT(isInterruptible && !s.isLowForbidden);
    if (s.isSuspended && isInterruptible)
        return 0;
    s.isActive = true;
    u32 priority = PRIORITY_NORMAL;
    if (flags & DN_HIGH)
        priority = FileGetPriorityFor(FILE_USE_REQUESTED);
    else if (flags & DN_LOW)
        priority = PRIORITY_LOW;
    u32 options = 0;
    if (flags & DN_ONLY_NAMED)
        options |= FcOnlyNamed;
    if (flags & DN_EVERYTHING)
        options |= FcEverything;
    return FcRequestFiles(fileIds, priority, options);
}

void RequestAndKeep(std::vector<u32> fileIds, u32 flags) {
    const u32 request = Request(fileIds, flags);
    if (flags & KEEP_FLAGS)
        s.kept.push_back({std::move(fileIds), flags, request});
}

void CancelKept(u32 flags) {
    for (const KeptRequest& kept : s.kept)
        if (kept.flags & flags)
            FcCancelRequest(kept.request);
    s.kept.remove_if([flags](const KeptRequest& kept) { return kept.flags & flags; });
}

void RequestManifest(u32 index, u32 flags) {
    const std::span<const u32> fileIds = ConstManifestGet(index);
    DnRequestFiles(u32(fileIds.size()), fileIds.data(), flags);
}

// Returns true if the manifests don't say which files belong to the game. Then all files are downloaded while it runs.
bool DownloadsAllFiles() { return ConstManifestGet(1).empty() && ConstManifestGet(2).empty(); }

// Requests a missing file if its priority has changed. A priority of 0 means that nothing is waiting for the file any
// more: its request is cancelled.
void UpdateMissingFile(u32 fileId, u32 priority) {
    MissingFile& file = s.missingFiles[fileId];
    if (file.priority == priority)
        return;
    const bool wasRequested = file.priority != 0;
    if (wasRequested && FcGetRequestState(file.request) == FcState::Done)
        return;                                 // the file has arrived, or no server has it

    const bool isStillNeeded = priority != 0;
    if (!isStillNeeded) {
        FcCancelRequest(file.request);
        file = {.priority = 0, .request = 0};
        return;
    }
    // The request includes the files that this one depends on, because a model takes sequences from them when it is
    // converted. The cache downloads them first.
    const u32 options = priority < FILE_USE_REQUESTED ? u32(FcUncounted) : 0;   // the game continues without the file
    const u32 request = FcRequestFiles({&fileId, 1}, priority, options);
    FcCancelRequest(file.request);              // only now, so that downloads that both requests need continue
    file = {priority, request};
    s.isActive = true;
}

// Updates the requests of missing files, the most urgent first. Each file has a request of its own.
void RequestMissingFiles() {
    struct Change { u32 fileId, priority; };
    std::vector<Change> changes;
    for (const u32 fileId : FileTakeChangedPriorities())
        changes.push_back({fileId, FileGetPriority(fileId)});
    std::ranges::stable_sort(changes, std::greater(), &Change::priority);
    for (const auto& [fileId, priority] : changes)
        UpdateMissingFile(fileId, priority);
}

// Returns true if some of the remaining files may be requested now.
bool MayRequestRemainingFiles() {
    if (!s.remainingStart || s.isSuspended || !IsPlaying(s.mode) || s.isLowForbidden)
        return false;
    constexpr u32 maxPending = 64;
    FcProgress progress;
    FcGetProgress(progress);
    if (progress.requested - progress.finished > maxPending)
        return false;
    // Leave space on the disk for files that the game needs immediately: a full disk ends the game.
    constexpr u64 minFreeSpace = 1 << 30;       // bytes
    return OsGetDiskFreeSpace(DnGetArchivePath().c_str()) >= minFreeSpace;
}

// Requests some of the remaining files at a time, since there may be many. `s.remainingStart` is the position in the
// list of all files where they begin, or empty if nothing remains to be requested.
void RequestRemainingFiles() {
    if (!MayRequestRemainingFiles())
        return;
    std::vector<u32> fileIds;
    const bool isAtEnd = !FcListMissing(*s.remainingStart, fileIds);     // moves the start forward
    if (isAtEnd)
        s.remainingStart.reset();
    if (!fileIds.empty())
        RequestAndKeep(std::move(fileIds), DN_KEEP_FOR_MAP | DN_LOW);
}

// Calls the functions and empties the list. The functions may register callbacks again, request more files and remove
// other callbacks.
void CallAndRemove(std::vector<DnLoadedProc>& functions) {
    s.callbacksToRun.insert(s.callbacksToRun.end(), functions.begin(), functions.end());
    functions.clear();
    while (!s.callbacksToRun.empty()) {
        const DnLoadedProc function = s.callbacksToRun.back();
        s.callbacksToRun.pop_back();
        function();
    }
}

// Writes all changes to the disk. Automatic flushes are already off, but DnArchiveSetAutoFlush flushes the archive even
// if the setting doesn't change.
void FlushArchive() { DnArchiveSetAutoFlush(false); }

// Does the work of DnPoll and DnPollEx: updates the requests, calls the callbacks that are due and returns the state.
FcState Poll(FcProgress& progress) {
    DnUpdate();
    if (s.isTracking && ExeTimeGetMs() - s.flushedMs >= FLUSH_INTERVAL_MS) {
        s.flushedMs = ExeTimeGetMs();
        FlushArchive();
    }
    const FcState state = FcGetProgress(progress);
    // True once all requested files have arrived and no request will add any. The cache may still have to convert some.
    const bool hasReceivedAll = progress.finished == progress.requested && !progress.isOpen;
    if (hasReceivedAll) {
        s.isActive = false;
        CallAndRemove(s.loadedCallbacks);
    }
    const bool isCacheIdle = state == FcState::Done;
    if (isCacheIdle) {
        if (!s.isSuspended)
            s.kept.clear();                 // all of them are done; interrupted ones still have to be made again
        CallAndRemove(s.idleCallbacks);
    }
    return state;
}

// Called when a request of DnRequestFiles has been made, or had no files. DN_LAST means that no more will follow.
void CheckIfLast(u32 flags) {
    if (flags & DN_LAST)
        s.moreWillFollow = false;
}

// Adds files to the batch, which DnFlushBatch requests. All files of a batch have the same flags.
void AddToBatch(std::span<const u32> fileIds, u32 flags) {
    if (flags != s.batchFlags)
        DnFlushBatch();
    s.batch.insert(s.batch.end(), fileIds.begin(), fileIds.end());
    s.batchFlags = flags;
}

}  // namespace

// While the program starts, files are requested immediately. Later, the files of a frame are combined into one request
// if they have the same flags.
void DnRequestFiles(u32 count, const u32* fileIds, u32 flags) {
    const bool hasFiles = count && DnIsEnabled();
    if (!hasFiles) {
        CheckIfLast(flags);
    } else if (s.mode == DnMode::Start) {
        DnFlushBatch();
        RequestAndKeep({fileIds, fileIds + count}, flags);
        CheckIfLast(flags);
    } else {
        AddToBatch({fileIds, count}, flags);    // DnFlushBatch calls CheckIfLast
    }
}

void DnFlushBatch() {
    if (s.batch.empty())
        return;
    RequestAndKeep(std::exchange(s.batch, {}), s.batchFlags);
    CheckIfLast(s.batchFlags);
}

void DnUpdate() {
    if (!DnIsEnabled()) {
        FileTakeChangedPriorities();            // the priorities aren't needed
        return;
    }
    DnFlushBatch();
    RequestMissingFiles();
    RequestRemainingFiles();
    FcArchiveStep();
}

void DnSetMode(DnMode mode) {
    DnFlushBatch();
    s.mode = mode;
    if (!DnIsEnabled())
        return;
    // While the player plays, files that nothing is waiting for are only stored as received, and converted when they
    // are needed. That saves work. But if all content is downloaded during play, they are converted at once.
    const bool isPlaying = IsPlaying(mode);
    u32 lowestPriority = PRIORITY_NORMAL;
    if (isPlaying)
        lowestPriority = DownloadsAllFiles() ? PRIORITY_LOW : PRIORITY_ABOVE_NORMAL;
    FcSetMode({.lowestPriority = lowestPriority,
               .isThrottled = isPlaying,
               .isInteractive = mode == DnMode::World});
    if (mode == DnMode::World && DownloadsAllFiles())
        s.remainingStart = 0;
}

void DnCancelPending() {
    DnFlushBatch();
    CancelKept(KEEP_FLAGS);
}

void DnSetSuspended(bool on) {
    DnFlushBatch();
    s.isSuspended = on;
    if (!DnIsEnabled())
        return;
    if (!on) {
        for (KeptRequest& kept : s.kept)
            kept.request = Request(kept.fileIds, kept.flags);
        return;
    }
    // Interrupt all requests that aren't done.
    s.kept.remove_if([](const KeptRequest& kept) {
        return kept.request && FcGetRequestState(kept.request) == FcState::Done;
    });
    for (KeptRequest& kept : s.kept) {
        FcCancelRequest(kept.request);
        kept.request = 0;
    }
}

void DnRequestManifest1() {
    CancelKept(DN_KEEP_FOR_MAP);
    RequestManifest(1, 0);
}

void DnRequestManifests1And2() {
    CancelKept(DN_KEEP_FOR_MAP);
    RequestManifest(1, DN_KEEP_FOR_MAP);
    RequestManifest(2, DN_KEEP_FOR_MAP | DN_LOW);
    if (DownloadsAllFiles())
        s.remainingStart = 0;
}

void DnWhenLoaded(DnLoadedProc function, bool isIdle) {
    DnFlushBatch();
    if (DnIsEnabled())
        RequestMissingFiles();
    if (!s.isActive)
        return function();
    std::vector<DnLoadedProc>& functions = isIdle ? s.idleCallbacks : s.loadedCallbacks;
    if (std::ranges::find(functions, function) == functions.end())
        functions.push_back(function);
}

void DnForgetWhenLoaded(DnLoadedProc function) {
    std::erase(s.loadedCallbacks, function);
    std::erase(s.idleCallbacks, function);
    std::erase(s.callbacksToRun, function);
}

bool DnIsActive() { return s.isActive; }
void DnClearRequests() { s = {}; }

void DnTrackStart(bool moreWillFollow, bool forbidLow) {
    s.isTracking = true;
    s.moreWillFollow = moreWillFollow;
    s.isLowForbidden = forbidLow;
    if (!DnIsEnabled())
        return;
    DnArchiveSetAutoFlush(false);
    FcProgress baseline;
    FcGetProgress(baseline);
    s.progress = DnProgress(baseline, ExeTimeGetMs());
    s.flushedMs = ExeTimeGetMs();
}

void DnTrackStop() {
    s.isTracking = s.moreWillFollow = s.isLowForbidden = false;
    if (DnIsEnabled())
        DnArchiveSetAutoFlush(true);
}

u64 DnPoll() {
    FcProgress progress;
    if (!DnIsEnabled())
        return 0;
    const FcState state = Poll(progress);
    return state == FcState::Connected || state == FcState::Done ? s.progress.GetReceivedBytes(progress) : 0;
}

DnLoad DnPollEx() {
    if (!DnIsEnabled()) {
        // Nothing is downloaded. The bar stays empty until the last request, and is full afterwards.
        DnLoad load = {DnPhase::Loading};
        load.fraction = s.moreWillFollow ? 0 : DnProgress::FULL;
        load.percent = s.moreWillFollow ? 0 : 100;
        return load;
    }
    FcProgress progress;
    const FcState state = Poll(progress);
    return s.progress.Update(state, progress, s.moreWillFollow, ExeTimeGetMs());
}
