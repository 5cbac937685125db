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

constexpr u32 KEPT = DN_KEEP | DN_KEEP_FOR_MAP;
constexpr u32 FLUSH_MS = 5'000;             // while the archive's changes wait for each other

// A request that is made again after a suspension.
struct Kept {
    std::vector<u32> fileIds;
    u32 flags;
    u32 request;                            // 0: not made
};

// A file that somebody waits for, or did.
struct Missed {
    u32 urgency;
    u32 request;
};

struct Requests {
    DnMode mode = DnMode::Start;
    std::vector<u32> batch;
    u32 batchFlags = 0;
    std::unordered_map<u32, Missed> missed; // by file
    std::list<Kept> kept;
    bool isSuspended = false;
    bool isActive = false;
    std::optional<u32> rest;                // all that the servers know from this place of their list on
    std::vector<DnLoadedProc> whenLoaded, whenIdle;
    std::vector<DnLoadedProc> due;          // of these, in the turn that calls them

    bool isTracking = false;
    bool isOpen = false, forbidsLow = false;
    DnProgress progress;
    u32 flushedMs = 0;
};
Requests s;

u32 Request(const std::vector<u32>& fileIds, u32 flags) {
    ASSERT(!(flags & DN_LOW) || (flags & KEPT && !s.forbidsLow));
    if (s.isSuspended && flags & KEPT)
        return 0;
    s.isActive = true;
    const u32 priority = flags & DN_HIGH ? FileGetPriorityFor(FILE_USE_REQUESTED) : flags & DN_LOW ? 0 : 1;
    return FcRequestFiles(fileIds, priority, (flags & DN_ONLY_NAMED ? u32(FcOnlyNamed) : 0) |
                                             (flags & DN_EVERYTHING ? u32(FcEverything) : 0));
}

void RequestAndKeep(std::vector<u32> fileIds, u32 flags) {
    const u32 request = Request(fileIds, flags);
    if (flags & KEPT)
        s.kept.push_back({std::move(fileIds), flags, request});
}

void CancelKept(u32 flags) {
    for (const Kept& kept : s.kept)
        if (kept.flags & flags)
            FcCancelRequest(kept.request);
    s.kept.remove_if([flags](const Kept& kept) { return kept.flags & flags; });
}

void RequestManifest(u32 kind, u32 flags) {
    const std::span<const u32> fileIds = ConstManifestGet(kind);
    DnRequestFiles(u32(fileIds.size()), fileIds.data(), flags);
}

// Whether the lists don't say what belongs to the game.
bool FetchesAll() { return ConstManifestGet(1).empty() && ConstManifestGet(2).empty(); }

// Each has a request of its own, which goes with the last one who waits. A model takes sequences from other files when
// it is expanded: they come first.
void RequestMissed() {
    struct Change { u32 fileId, urgency; };
    std::vector<Change> changes;
    for (const u32 fileId : FileTakeChangedPriorities())
        changes.push_back({fileId, FileGetPriority(fileId)});
    std::ranges::stable_sort(changes, std::greater(), &Change::urgency);
    for (const auto& [fileId, urgency] : changes) {
        Missed& file = s.missed[fileId];
        if (file.urgency == urgency || (file.urgency && FcGetRequestState(file.request) == FcState::Done))
            continue;                           // it has come, or nobody has it
        const u32 options = urgency < FILE_USE_REQUESTED ? u32(FcUncounted) : 0;    // the game goes on without it
        const u32 request = urgency ? FcRequestFiles({&fileId, 1}, urgency, options) : 0;
        FcCancelRequest(file.request);          // only now, for what both ask for is on its way
        file = {urgency, request};
        s.isActive |= urgency != 0;
    }
}

// Some of it at a time: the list may be long. It never fills the disk, which would end the game.
void RequestRest() {
    constexpr u32 enough = 64;
    constexpr u64 leftFree = 1 << 30;           // bytes, also for what the game needs at once
    FcProgress progress;
    if (!s.rest || s.isSuspended || s.mode == DnMode::Start || s.mode == DnMode::Loading || s.forbidsLow)
        return;
    FcGetProgress(progress);
    if (progress.created - progress.finished > enough || OsGetDiskFreeSpace(DnGetArchivePath().c_str()) < leftFree)
        return;
    std::vector<u32> fileIds;
    if (!FcListMissing(*s.rest, fileIds))
        s.rest.reset();
    if (!fileIds.empty())
        RequestAndKeep(std::move(fileIds), DN_KEEP_FOR_MAP | DN_LOW);
}

// A function may ask to be called again or for more files, and have others forgotten.
void Call(std::vector<DnLoadedProc>& functions) {
    s.due.insert(s.due.end(), functions.begin(), functions.end());
    functions.clear();
    while (!s.due.empty()) {
        const DnLoadedProc function = s.due.back();
        s.due.pop_back();
        function();
    }
}

FcState Poll(FcProgress& progress) {
    DnUpdate();
    if (s.isTracking && ExeTimeGetMs() - s.flushedMs >= FLUSH_MS) {
        s.flushedMs = ExeTimeGetMs();
        DnArchiveSetAutoFlush(false);       // it is off already, but each call writes what is due
    }
    const FcState state = FcGetProgress(progress);
    if (progress.finished == progress.created && !progress.isOpen) {
        s.isActive = false;
        Call(s.whenLoaded);
    }
    if (state == FcState::Done) {
        if (!s.isSuspended)
            s.kept.clear();
        Call(s.whenIdle);
    }
    return state;
}

}  // namespace

void DnRequestFiles(u32 count, const u32* fileIds, u32 flags) {
    if (count && DnIsEnabled()) {
        if (s.mode == DnMode::Start || flags != s.batchFlags)
            DnFlushBatch();
        if (s.mode == DnMode::Start) {
            RequestAndKeep({fileIds, fileIds + count}, flags);
        } else {
            s.batch.insert(s.batch.end(), fileIds, fileIds + count);
            s.batchFlags = flags;
            return;
        }
    }
    if (flags & DN_LAST)
        s.isOpen = false;
}

void DnFlushBatch() {
    if (s.batch.empty())
        return;
    RequestAndKeep(std::exchange(s.batch, {}), s.batchFlags);
    if (s.batchFlags & DN_LAST)
        s.isOpen = false;
}

void DnUpdate() {
    if (!DnIsEnabled())
        return void(FileTakeChangedPriorities());
    DnFlushBatch();
    RequestMissed();
    RequestRest();
    FcArchiveStep();
}

void DnSetMode(DnMode mode) {
    DnFlushBatch();
    s.mode = mode;
    if (!DnIsEnabled())
        return;
    const bool isPlaying = mode != DnMode::Start && mode != DnMode::Loading;
    const u32 lowestPriority = !isPlaying ? 1 : FetchesAll() ? 0 : 2;
    FcSetMode({lowestPriority, isPlaying, mode == DnMode::World});
    if (mode == DnMode::World && FetchesAll())
        s.rest = 0;
}

void DnCancelPending() {
    DnFlushBatch();
    CancelKept(KEPT);
}

void DnSetSuspended(bool on) {
    DnFlushBatch();
    s.isSuspended = on;
    if (!DnIsEnabled())
        return;
    if (on)
        s.kept.remove_if([](const Kept& kept) {
            return kept.request && FcGetRequestState(kept.request) == FcState::Done;
        });
    for (Kept& kept : s.kept) {
        if (on)
            FcCancelRequest(kept.request);
        kept.request = on ? 0 : Request(kept.fileIds, kept.flags);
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
    if (FetchesAll())
        s.rest = 0;
}

void DnWhenLoaded(DnLoadedProc function, bool isIdle) {
    DnFlushBatch();
    if (DnIsEnabled())
        RequestMissed();
    if (!s.isActive)
        return function();
    std::vector<DnLoadedProc>& functions = isIdle ? s.whenIdle : s.whenLoaded;
    if (std::ranges::find(functions, function) == functions.end())
        functions.push_back(function);
}

void DnForgetWhenLoaded(DnLoadedProc function) {
    std::erase(s.whenLoaded, function);
    std::erase(s.whenIdle, function);
    std::erase(s.due, function);
}

bool DnIsActive() { return s.isActive; }
void DnClearRequests() { s = {}; }

void DnTrackStart(bool isOpen, bool forbidLow) {
    s.isTracking = true;
    s.isOpen = isOpen;
    s.forbidsLow = forbidLow;
    if (!DnIsEnabled())
        return;
    DnArchiveSetAutoFlush(false);
    FcProgress now;
    FcGetProgress(now);
    s.progress = DnProgress(now, ExeTimeGetMs());
    s.flushedMs = ExeTimeGetMs();
}

void DnTrackStop() {
    s.isTracking = s.isOpen = s.forbidsLow = false;
    if (DnIsEnabled())
        DnArchiveSetAutoFlush(true);
}

u64 DnPoll() {
    FcProgress progress;
    if (!DnIsEnabled())
        return 0;
    const FcState state = Poll(progress);
    return state == FcState::Connected || state == FcState::Done ? s.progress.Received(progress) : 0;
}

DnLoad DnPollEx() {
    if (!DnIsEnabled()) {
        DnLoad load = {DnPhase::Loading};
        load.fraction = s.isOpen ? 0 : DnProgress::FULL;
        load.percent = s.isOpen ? 0 : 100;
        return load;
    }
    FcProgress progress;
    const FcState state = Poll(progress);
    return s.progress.Update(state, progress, s.isOpen, ExeTimeGetMs());
}
