#include "Base/Archive/FcRequest.h"

#include "Base/Archive/FcCache.h"
#include "Base/Archive/FcProtocol.h"
#include "Base/Platform/ExeTimer.h"
#include "Base/Platform/Prop.h"
#include "Base/rtl/Log.h"
#include "Engine/Frame/Evt.h"

#include <algorithm>
#include <list>
#include <memory>
#include <unordered_map>

namespace {

constexpr u32 MAX_EXPECTED = 32;                // files that the server may still have to send
constexpr u32 FLUSH_MARK = 0;                   // in `expected`, after the files that were cancelled
constexpr u32 HIGHEST_PRIORITY = ~0u;           // of files that the program itself needs
constexpr u32 MAX_FAILURES = 3;                 // the second attempt gets the whole file, the third another server

struct Request;

// A version of a file that a request needs and the archive doesn't have yet.
struct File {
    enum State { Missing, Expected, Arrived };

    FcVersion id;
    u32   baseId = 0;
    State state = Missing;
    u32   failures = 0;
    bool  isCounted = false;                    // included in the progress
    bool  isFinished = false;
    std::vector<Request*> requests;             // that need it
};

// Made by a call to FcRequestFiles, or by the cache for its own use.
struct Request {
    u32 id;
    PropTable* owner;
    EvtContext* context;
    u32 priority;
    u32 options;
    bool isExpanded = false;                    // `files` is complete
    std::vector<u32> fileIds;                   // as requested; empty once the request is expanded
    std::vector<std::shared_ptr<File>> files;   // those to download, including finished ones
    size_t searchStart = 0;                     // no file before this index is missing
    size_t remaining = 0;                       // number of files that aren't finished
};

// The state of the dependency list.
struct List {
    enum State { Unknown, Loading, Ready, Failed } state = Unknown;
    u32 failures = 0;
};

struct Cache {
    std::list<Request> requests;                // the most urgent first, then the oldest
    std::unordered_map<u32, std::shared_ptr<File>> files;       // by version
    std::vector<u32> expected;                  // versions that the server will send, in order
    FcVersions versions = {};                   // as reported by the first server
    bool hasServer = false;
    bool hadRequests = false;                   // since the start
    List list;
    ExeTimer* listTimer = nullptr;
    FcProgress progress = {};
};
Cache& s = *new Cache;                          // threads may outlive static objects

u32 CountExpected() { return u32(s.expected.size() - std::ranges::count(s.expected, FLUSH_MARK)); }

enum class FinishReason { Downloaded, AlreadyHere, NoLongerCounted };

// Counts a file as finished, but only once, and only if the progress includes the file.
void SetFinished(File& file, FinishReason reason) {
    if (!file.isCounted || file.isFinished)
        return;
    file.isFinished = true;
    ++s.progress.finished;
    if (reason != FinishReason::Downloaded)
        ++s.progress.finishedWithoutDownload;
}

// Updates the progress after the file's requests have changed. The progress includes files that belong to a request
// without FcUncounted. Its counters only increase: `requested` when a file is included, and `ready` when the file is no
// longer included.
void UpdateProgress(File& file) {
    const bool mustCount =
        std::ranges::any_of(file.requests, [](const Request* request) { return !(request->options & FcUncounted); });
    if (mustCount == file.isCounted)
        return;
    if (mustCount) {
        ++s.progress.requested;
        file.isCounted = true;
        file.isFinished = false;
        if (file.state == File::Arrived)
            SetFinished(file, FinishReason::AlreadyHere);
    } else {
        SetFinished(file, FinishReason::NoLongerCounted);
        ++s.progress.ready;
        file.isCounted = false;
    }
}

// Removes a file that no request needs any more.
void Remove(File& file) {
    UpdateProgress(file);
    s.files.erase(file.id.versionId);
}

void NotifyDone(const Request& request) {
    if (!request.context)
        return;
    EvtSignal(request.context, request.id);
    if (request.options & FcPostEvent)
        EvtPost(request.context, 0, 0, &request.id, sizeof request.id);
}

void RemoveRequest(const Request* request) {
    s.requests.erase(std::ranges::find_if(s.requests, [request](const Request& other) { return &other == request; }));
}

// Called when a file is in the archive, or when no server can provide it.
void FinishFile(File& file) {
    const std::shared_ptr<File> keepAlive = s.files.at(file.id.versionId);
    const std::vector<Request*> requests = std::exchange(file.requests, {});
    Remove(file);
    for (Request* request : requests) {
        if (--request->remaining)
            continue;
        NotifyDone(*request);
        RemoveRequest(request);
    }
}

// Returns the highest priority of the requests that need the file, or 0 if there are none.
u32 GetPriority(const File& file) {
    u32 priority = 0;
    for (const Request* request : file.requests)
        priority = std::max(priority, request->priority);
    return priority;
}

// Adds a file to a request, unless the archive has it.
void AddFile(Request& request, const FcVersion& id) {
    std::shared_ptr<File> file;
    const auto found = s.files.find(id.versionId);
    if (found != s.files.end()) {
        file = found->second;
        if (file->state == File::Arrived && request.priority > GetPriority(*file))
            FcArchiveSetPriority(id.versionId, request.priority);
    } else {
        u32 baseId;
        const FcStoreState storeState = FcArchiveCheck(id, request.priority, &baseId);
        if (storeState == FcStoreState::Complete)
            return;
        file = s.files[id.versionId] = std::make_shared<File>(File{id, baseId});
        file->state = storeState == FcStoreState::Arrived ? File::Arrived : File::Missing;
    }
    file->requests.push_back(&request);
    UpdateProgress(*file);
    request.files.push_back(std::move(file));
    ++request.remaining;
}

// Determines the files that a request needs.
void ExpandRequest(Request& request) {
    TArray<FcVersion> files;
    if (request.options & (FcEverything | FcOutdated)) {
        TArray<FcVersion> listed;
        FcDepListAll(listed);
        for (const FcVersion& file : listed)
            if (request.options & FcEverything || FcArchiveIsOutdated(file.fileId))
                files.Add(file);
    }
    for (u32 fileId : request.fileIds)
        files.Add({0, fileId});                         // FcDepSort replaces it with the listed version
    FcDepSort(files, !(request.options & FcOnlyNamed));
    request.isExpanded = true;
    request.fileIds = {};
    request.files.reserve(files.Count());
    for (const FcVersion& file : files)
        AddFile(request, file);
}

// Cancels all files that the server hasn't begun to send. They can be requested again once it has answered the flush.
void CancelExpectedFiles() {
    s.expected.push_back(FLUSH_MARK);
    FcSrvSendFlush();
}

// Returns the expected files that weren't cancelled.
std::span<const u32> GetUncancelledFiles() {
    const auto mark = std::find(s.expected.rbegin(), s.expected.rend(), FLUSH_MARK);
    return {mark.base(), s.expected.end()};
}

// Returns the next file of the request that has to be downloaded, or null.
File* FindMissingFile(Request& request) {
    for (; request.searchStart < request.files.size(); ++request.searchStart) {
        File& file = *request.files[request.searchStart];
        if (file.state == File::Missing && !file.requests.empty())      // a finished file has no requests
            return &file;
    }
    return nullptr;
}

// Returns true if the server may already be sending the first of the uncancelled files. After a flush, the server first
// completes a cancelled file.
bool IsFirstBeingSent(std::span<const u32> uncancelled) {
    const bool hasCancelledFiles = uncancelled.size() != s.expected.size();
    return !uncancelled.empty() && !hasCancelledFiles;
}

// Returns true if the server would send less urgent files before more urgent ones. The file that the server is already
// sending doesn't matter.
bool IsUrgentFileDelayed() {
    std::span<const u32> expected = GetUncancelledFiles();
    if (IsFirstBeingSent(expected))
        expected = expected.subspan(1);

    // No expected file may have a higher priority than the one before it.
    u32 lowestPriorityAhead = HIGHEST_PRIORITY;
    for (const u32 version : expected) {
        const u32 priority = GetPriority(*s.files.at(version));
        if (priority > lowestPriorityAhead)
            return true;
        lowestPriorityAhead = priority;           // the lowest so far, since no priority was higher than the one before
    }

    // The next file that hasn't been requested yet would come after all expected ones.
    const auto hasMissingFile = [](Request& request) { return FindMissingFile(request) != nullptr; };
    const auto nextRequest = std::ranges::find_if(s.requests, hasMissingFile);
    return nextRequest != s.requests.end() && nextRequest->priority > lowestPriorityAhead;
}

// Returns the requests that need a cancelled file.
std::vector<const Request*> ListBlockedRequests() {
    std::vector<const Request*> requests;
    for (const u32 version : std::span(s.expected).first(s.expected.size() - GetUncancelledFiles().size()))
        if (version != FLUSH_MARK)
            std::ranges::copy(s.files.at(version)->requests, std::back_inserter(requests));
    return requests;
}

// Returns the lowest priority at which files may be requested now: that of the most urgent blocked request.
u32 GetLowestAllowedPriority(std::span<const Request* const> blockedRequests) {
    u32 priority = 0;
    for (const Request* request : blockedRequests)
        priority = std::max(priority, request->priority);
    return priority;
}

// Marks a file as expected, and returns its entry in the message that requests it.
FcFileRequest ExpectFile(File& file) {
    if (!CountExpected())
        FcSrvSetBusy(true);
    file.state = File::Expected;
    s.expected.push_back(file.id.versionId);
    return {file.id.versionId, file.baseId};
}

// Collects missing files into messages that request them from the server. Each message has up to FcFilesPerRequest.
class RequestMessages {
public:
    // A message is only begun if the server could accept a full one.
    bool CanAddFile() const {
        const u32 neededCount = m_message.empty() ? FcFilesPerRequest : 1;
        return MAX_EXPECTED - m_expectedCount >= neededCount;
    }
    // Sends the message when it is full.
    void AddFile(File& file) {
        m_message.push_back(ExpectFile(file));
        ++m_expectedCount;
        if (m_message.size() == FcFilesPerRequest)
            Send();
    }
    void SendRest() {
        if (!m_message.empty())
            Send();
    }

private:
    void Send() {
        FcSrvSendRequest(m_message);
        m_message.clear();
    }

    u32 m_expectedCount = u32(GetUncancelledFiles().size());
    std::vector<FcFileRequest> m_message;
};

// Requests missing files from the server, the most urgent first.
void RequestMissingFiles() {
    if (!s.hasServer || FcArchiveIsFull())
        return;
    if (IsUrgentFileDelayed())
        CancelExpectedFiles();
    // A request is blocked if it needs a cancelled file. Such a file may still arrive, so it can't be requested again
    // until the server has answered the flush. Files of less urgent requests mustn't overtake it.
    const std::vector<const Request*> blocked = ListBlockedRequests();
    const u32 lowestPriority = GetLowestAllowedPriority(blocked);
    RequestMessages messages;
    for (Request& request : s.requests) {
        if (request.priority < lowestPriority || !messages.CanAddFile())
            break;
        // The other files of a blocked request may depend on a file that was cancelled.
        const bool isBlocked = std::ranges::find(blocked, &request) != blocked.end();
        if (isBlocked)
            continue;
        while (messages.CanAddFile()) {
            File* file = FindMissingFile(request);
            if (!file)
                break;
            messages.AddFile(*file);
        }
    }
    messages.SendRest();
}

// Expands a request once the dependency list is loaded, and ends it if all of its files are finished.
void UpdateRequest(Request& request) {
    if (!request.isExpanded && s.list.state == List::Ready)
        ExpandRequest(request);
    if (!request.isExpanded || request.remaining)
        return;
    NotifyDone(request);
    RemoveRequest(&request);
}

// Updates all requests, then downloads what they need.
void UpdateRequests() {
    for (auto request = s.requests.begin(); request != s.requests.end();)
        UpdateRequest(*request++);
    RequestMissingFiles();
}

// Makes FindMissingFile look at all files again.
void RestartSearch() {
    for (Request& request : s.requests)
        request.searchStart = 0;
}

// Removes expected files that won't arrive, so that they can be requested again.
void RemoveExpected(std::vector<u32>::iterator first, std::vector<u32>::iterator end) {
    const std::vector<u32> versions(first, end);
    s.expected.erase(first, end);
    for (u32 version : versions) {
        if (version == FLUSH_MARK)
            continue;
        File& file = *s.files.at(version);
        file.state = File::Missing;
        if (file.requests.empty())
            Remove(file);
    }
    RestartSearch();
    if (!CountExpected())
        FcSrvSetBusy(false);
}

// Inserts a request by its priority. There may be thousands of requests, and most new ones belong near the end.
Request& AddRequest(u32 priority, u32 options) {
    auto position = s.requests.end();
    while (position != s.requests.begin() && std::prev(position)->priority < priority)
        --position;
    return *s.requests.insert(position, Request{0, nullptr, nullptr, priority, options});
}

// Adds a request with the highest priority for a version that the program itself needs.
Request& AddInternalRequest(const FcVersion& id) {
    Request& request = *s.requests.insert(s.requests.begin(), Request{0, nullptr, nullptr, HIGHEST_PRIORITY, 0, true});
    AddFile(request, id);
    return request;
}

// Assigns a request to the calling context and gives it an id. Each context counts its own ids, so that they are the
// same when recorded input is replayed.
void SetOwner(Request& request) {
    request.owner = PropGetThreadTable();
    request.context = request.owner ? EvtGetContext() : nullptr;
    request.id = u32(reinterpret_cast<uintptr_t>(PropGet(PropFileCache))) + 1;
    if (!request.id)
        request.id = 1;
    PropSet(PropFileCache, reinterpret_cast<void*>(uintptr_t(request.id)));
}

// Finds a request of the calling context.
std::list<Request>::iterator FindRequest(u32 id) {
    if (!id)
        return s.requests.end();
    return std::ranges::find_if(s.requests, [id, owner = PropGetThreadTable()](const Request& request) {
        return request.id == id && request.owner == owner;
    });
}

// Cancels a request, and removes the files that no other request needs. Files that the server is about to send still
// arrive.
void CancelRequest(Request& request) {
    for (const std::shared_ptr<File>& file : request.files) {
        if (!std::erase(file->requests, &request))
            continue;                                   // the file is finished
        if (file->state == File::Arrived)
            FcArchiveSetPriority(file->id.versionId, GetPriority(*file));
        UpdateProgress(*file);
        if (file->requests.empty() && file->state != File::Expected)
            Remove(*file);
    }
    RemoveRequest(&request);
}

// Tells the server to stop sending files if no request needs them any more.
void FlushIfIdle() {
    if (s.requests.empty() && !GetUncancelledFiles().empty())
        CancelExpectedFiles();
}

// The dependency list

// Makes the timer load the dependency list. While the cache shuts down, there is no timer, and the list isn't loaded
// any more.
void StartListTimer() {
    if (s.listTimer)
        ExeTimerSetTime(s.listTimer, 0);
}

void LoadListIfNeeded() {
    if (s.list.state != List::Unknown || !s.versions.list || !s.hadRequests)
        return;
    s.list.state = List::Loading;
    StartListTimer();
}

// Called when the dependency list was invalid. Tries again: first with the whole list instead of a patch, then with
// another server.
void OnListFailed() {
    if (++s.list.failures == MAX_FAILURES) {
        LogPrintf(LOG_ERROR, "No usable dependency list could be downloaded");
        s.list.state = List::Failed;
        return;
    }
    if (s.list.failures > 1)
        FcSrvDropCurrent();
    StartListTimer();
}

// Loads the dependency list if the archive has it. Otherwise requests it, and is called again when it has been stored.
s32 OnListTimer(void*) {
    std::unique_lock lock(FcLock);
    const FcVersion list = {s.versions.list, FcListFile};
    u32 baseId;
    if (FcArchiveCheck(list, HIGHEST_PRIORITY, &baseId) != FcStoreState::Complete) {
        AddInternalRequest(list);
        if (s.list.failures)
            s.files.at(list.versionId)->baseId = 0;         // don't accept a patch again
        UpdateRequests();
        return ExeTimerNever;
    }

    // Release the lock during these calls, since they can take a long time.
    lock.unlock();
    const FcDepError error = FcArchiveReadList(list.versionId);
    if (!error)
        FcArchiveSweep();
    lock.lock();
    if (error) {
        LogPrintf(LOG_ERROR, "File %#x:%#x corrupt (%u)", list.versionId, list.fileId, u32(error));
        OnListFailed();
    } else {
        s.list.state = List::Ready;
        UpdateRequests();
    }
    return ExeTimerNever;
}

// Requests are cancelled when the context that made them is destroyed.
[[maybe_unused]] const bool s_registered = [] {
    PropRegisterDestroyer(PropFileCache, [](void*) {
        const std::lock_guard guard(FcLock);
        for (auto it = s.requests.begin(); it != s.requests.end();) {
            Request& request = *it++;                   // cancelling removes it from the list
            if (request.owner == PropGetThreadTable())
                CancelRequest(request);
        }
        FlushIfIdle();
    });
    return true;
}();

}  // namespace

// Called by FcServer and FcArchive (see FcCache.h)

void FcSetServer(const FcVersions* versions) {
    s.hasServer = versions != nullptr;
    if (!versions)
        return RemoveExpected(s.expected.begin(), s.expected.end());
    if (!s.versions.build)
        s.versions = *versions;
    LoadListIfNeeded();
    UpdateRequests();
}

bool FcDeliver(FcDelivery&& delivery) {
    const auto found = s.files.find(delivery.versionId);
    const auto expected = std::ranges::find(s.expected, delivery.versionId);
    if (found == s.files.end() || expected == s.expected.end())
        return false;
    s.expected.erase(expected);
    File& file = *found->second;
    file.state = File::Arrived;
    SetFinished(file, FinishReason::Downloaded);
    FcArchiveDeliver(file.id, file.baseId, GetPriority(file), std::move(delivery));
    if (file.requests.empty())
        Remove(file);                                   // the file is stored anyway, since it may be needed later
    if (!CountExpected())
        FcSrvSetBusy(false);
    RequestMissingFiles();
    return true;
}

// The server answers a flush with the version of the file that it is still sending. That file arrives completely; the
// cancelled files after it don't.
void FcOnServerFlush(u32 versionId) {
    const auto mark = std::ranges::find(s.expected, FLUSH_MARK);
    if (mark == s.expected.end())
        return;
    const auto current = std::find(s.expected.begin(), mark, versionId);
    RemoveExpected(current == mark ? s.expected.begin() : current + 1, mark + 1);
    RequestMissingFiles();
}

// Called when the connection ends before the server has begun to send the next file, which is the first expected one.
// Gives up on the file after several failures.
void FcOnFileNotSent() {
    if (s.expected.empty() || s.expected[0] == FLUSH_MARK)
        return;
    const std::shared_ptr<File> file = s.files.at(s.expected[0]);
    if (++file->failures < MAX_FAILURES)
        return;
    LogPrintf(LOG_ERROR, "File %#x:%#x is in the dependency list, but no server sends it", file->id.versionId,
              file->id.fileId);
    if (file->id.versionId == s.versions.list)
        s.list.state = List::Failed;
    s.expected.erase(s.expected.begin());
    FinishFile(*file);
}

void FcOnStored(u32 versionId) {
    if (const auto found = s.files.find(versionId); found != s.files.end())
        FinishFile(*found->second);
    if (versionId == s.versions.list && s.list.state == List::Loading)
        StartListTimer();
    RequestMissingFiles();
}

// Requests a corrupt file again: first the whole file instead of a patch, then from another server.
void FcReportCorrupt(u32 versionId) {
    const auto found = s.files.find(versionId);
    if (found == s.files.end())
        return;
    File& file = *found->second;
    file.state = File::Missing;
    file.baseId = 0;
    const bool isList = versionId == s.versions.list;
    if (++file.failures == MAX_FAILURES) {
        LogPrintf(LOG_ERROR, "File %#x:%#x is corrupt on every server", versionId, file.id.fileId);
        if (isList)
            s.list.state = List::Failed;
        FinishFile(file);
    } else {
        RestartSearch();
        if (file.failures > 1)
            FcSrvDropCurrent();
    }
    RequestMissingFiles();
}

void FcOnStoreHasSpace() { RequestMissingFiles(); }

// Called by the program

void FcInit(HArchive archive, bool fullNames) {
    ExeTimerCreate(s.listTimer, OnListTimer, ExeTimerNever, nullptr, nullptr);
    FcArchiveInit(archive);
    FcSrvInit(fullNames);
}

void FcShutdown() {
    if (!s.listTimer)
        return;
    FcSrvShutdown();
    // Destroying the timer waits for its callback, which needs the lock. So only take the pointer under the lock, and
    // destroy the timer without the lock.
    std::unique_lock lock(FcLock);
    ExeTimer* const listTimer = s.listTimer;
    s.listTimer = nullptr;
    lock.unlock();
    ExeTimerDestroy(listTimer, ExeTimerWait);
    FcArchiveShutdown();
    lock.lock();
    s = {};
    FcDepClear();
}

u32 FcRequestFiles(std::span<const u32> fileIds, u32 priority, u32 options) {
    ASSERT(std::ranges::find(fileIds, 0u) == fileIds.end());
    const std::lock_guard guard(FcLock);
    ASSERT(s.listTimer);
    s.hadRequests = true;
    LoadListIfNeeded();
    Request& request = AddRequest(priority, options);
    request.fileIds.assign(fileIds.begin(), fileIds.end());
    SetOwner(request);
    const u32 id = request.id;
    UpdateRequest(request);                             // removes the request if the archive has all files
    RequestMissingFiles();
    return id;
}

u32 FcRequestUpdateFile() {
    const std::lock_guard guard(FcLock);
    ASSERT(s.versions.build);
    Request& request = AddInternalRequest({s.versions.build, FcUpdateFile});
    SetOwner(request);
    const u32 id = request.id;
    UpdateRequests();
    return id;
}

void FcCancelRequest(u32 requestId) {
    const std::lock_guard guard(FcLock);
    const auto request = FindRequest(requestId);
    if (request == s.requests.end())
        return;
    CancelRequest(*request);
    FlushIfIdle();
}

FcState FcGetRequestState(u32 requestId) {
    const std::lock_guard guard(FcLock);
    const bool isDone = requestId ? FindRequest(requestId) == s.requests.end() : s.requests.empty();
    if (isDone)
        return FcState::Done;
    return s.list.state == List::Failed ? FcState::Failed : FcSrvGetState();
}

FcState FcGetServerState(u32* build) {
    const std::lock_guard guard(FcLock);
    *build = s.versions.build;
    return *build ? FcState::Done : FcSrvGetState();
}

FcState FcGetProgress(FcProgress& progress) {
    const std::lock_guard guard(FcLock);
    progress = s.progress;
    const auto current = s.files.find(FcSrvGetTransfer(progress));
    progress.isReceiving = current != s.files.end() && current->second->isCounted && !current->second->isFinished;
    progress.isOpen = !s.versions.build || !std::ranges::all_of(s.requests, &Request::isExpanded);
    return s.versions.build && s.requests.empty() && s.files.empty() ? FcState::Done : FcSrvGetState();
}

bool FcListMissing(u32& next, std::vector<u32>& fileIds) {
    constexpr u32 maxCount = 1'000;                     // keeps the frame short
    TArray<FcVersion> files;
    FcDepListAll(files, next, maxCount);
    next += u32(files.Count());
    const std::lock_guard guard(FcLock);
    for (const FcVersion& file : files)
        if (!FcArchiveHasFile(file))
            fileIds.push_back(file.fileId);
    return !files.IsEmpty();
}

void FcSetMode(const FcMode& mode) {
    const std::lock_guard guard(FcLock);
    FcArchiveSetMode(mode);
    FcSrvSetInteractive(mode.isInteractive);
}
