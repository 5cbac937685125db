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

constexpr u32 MAX_ASKED = 32;                   // files that the server may owe
constexpr u32 FLUSH_MARK = 0;                   // among them, in place of a version: what stands before it is recalled
constexpr u32 FIRST_OF_ALL = ~0u;               // the priority of what the program itself needs
constexpr u32 MAX_FAILURES = 3;                 // the second try gets the whole file, the third another server

struct Group;

// A version that somebody needs and the archive lacks.
struct File {
    enum State { Missing, Asked, Arrived };

    FcVersion id;
    u32   baseId = 0;
    State state = Missing;
    u32   failures = 0;
    bool  isCounted = false;                    // in the progress
    bool  isFinished = false;
    std::vector<Group*> groups;                 // that wait for it
};

struct Group {
    u32 id;
    PropTable* owner;
    EvtContext* context;
    u32 priority;
    u32 options;
    bool isExpanded = false;                    // what it comes to is known
    std::vector<u32> fileIds;                   // as requested, until then
    std::vector<std::shared_ptr<File>> files;   // also those that are done
    size_t next = 0;                            // none before it is missing
    size_t left = 0;
};

// Where the dependency list comes from and how far it is.
struct List {
    enum State { Unknown, Loading, Ready, Failed } state = Unknown;
    u32 failures = 0;
};

struct Cache {
    std::list<Group> groups;                    // the most urgent first, then the oldest
    std::unordered_map<u32, std::shared_ptr<File>> files;       // by version
    std::vector<u32> asked;                     // versions, in the order in which they will come
    FcVersions versions = {};                   // what the first server said
    bool hasServer = false;
    bool hasRequests = false;                   // or had
    List list;
    ExeTimer* listTimer = nullptr;
    FcProgress progress = {};
};
Cache& s = *new Cache;                          // threads may outlive static objects

u32 CountAsked() { return u32(s.asked.size() - std::ranges::count(s.asked, FLUSH_MARK)); }

void SetFinished(File& file, bool isDownloaded) {
    if (!file.isCounted || std::exchange(file.isFinished, true))
        return;
    ++s.progress.finished;
    s.progress.finishedWithoutDownload += !isDownloaded;
}

// As long as somebody waits for it who wants to know how far that is.
void UpdateCount(File& file) {
    const bool counts =
        std::ranges::any_of(file.groups, [](const Group* group) { return !(group->options & FcUncounted); });
    if (counts == file.isCounted)
        return;
    if (counts) {
        ++s.progress.created;
        file.isCounted = true;
        file.isFinished = false;
        if (file.state == File::Arrived)
            SetFinished(file, false);
    } else {
        SetFinished(file, false);
        ++s.progress.destroyed;
        file.isCounted = false;
    }
}

// Without groups that wait for it.
void Remove(File& file) {
    UpdateCount(file);
    s.files.erase(file.id.versionId);
}

void Tell(const Group& group) {
    if (!group.context)
        return;
    EvtSignal(group.context, group.id);
    if (group.options & FcPostEvent)
        EvtPost(group.context, 0, 0, &group.id, sizeof group.id);
}

void RemoveGroup(const Group* group) {
    s.groups.erase(std::ranges::find_if(s.groups, [group](const Group& other) { return &other == group; }));
}

// In the archive, or not to be had.
void Done(File& file) {
    const std::shared_ptr<File> kept = s.files.at(file.id.versionId);
    const std::vector<Group*> groups = std::exchange(file.groups, {});
    Remove(file);
    for (Group* group : groups) {
        if (--group->left)
            continue;
        Tell(*group);
        RemoveGroup(group);
    }
}

u32 HighestPriority(const File& file) {          // 0 for one that nobody waits for any more
    u32 priority = 0;
    for (const Group* group : file.groups)
        priority = std::max(priority, group->priority);
    return priority;
}

void Need(Group& group, const FcVersion& id) {
    std::shared_ptr<File> file;
    if (const auto found = s.files.find(id.versionId); found != s.files.end()) {
        file = found->second;
        if (file->state == File::Arrived && group.priority > HighestPriority(*file))
            FcArchiveSetPriority(id.versionId, group.priority);
    } else {
        u32 baseId;
        const FcHeld held = FcArchiveCheck(id, group.priority, &baseId);
        if (held == FcHeld::Complete)
            return;
        file = s.files[id.versionId] = std::make_shared<File>(File{id, baseId});
        file->state = held == FcHeld::Arrived ? File::Arrived : File::Missing;
    }
    file->groups.push_back(&group);
    UpdateCount(*file);
    group.files.push_back(std::move(file));
    ++group.left;
}

void Expand(Group& group) {
    TArray<FcVersion> files;
    if (group.options & (FcEverything | FcOutdated)) {
        TArray<FcVersion> listed;
        FcDepListAll(listed);
        for (const FcVersion& file : listed)
            if (group.options & FcEverything || FcArchiveIsOutdated(file.fileId))
                files.Add(file);
    }
    for (u32 fileId : group.fileIds)
        files.Add({0, fileId});
    FcDepSort(files, !(group.options & FcOnlyNamed));
    group.isExpanded = true;
    group.fileIds = {};
    group.files.reserve(files.Count());
    for (const FcVersion& file : files)
        Need(group, file);
}

void Recall() {
    s.asked.push_back(FLUSH_MARK);
    FcSrvSendFlush();
}

// What the server will send after all that is recalled.
std::span<const u32> GetOwed() {
    const auto mark = std::find(s.asked.rbegin(), s.asked.rend(), FLUSH_MARK);
    return {mark.base(), s.asked.end()};
}

// The next file of the group to ask for, or null.
File* FindMissing(Group& group) {
    for (; group.next < group.files.size(); ++group.next)
        if (File& file = *group.files[group.next]; file.state == File::Missing && !file.groups.empty())
            return &file;
    return nullptr;
}

// Whether the server would send something less urgent first. The first file of all is on its way already.
bool KeepsUrgentWaiting() {
    u32 least = FIRST_OF_ALL;
    for (const u32& version : GetOwed()) {
        if (&version == s.asked.data())
            continue;
        const u32 priority = HighestPriority(*s.files.at(version));
        if (priority > least)
            return true;
        least = priority;
    }
    const auto urgent = std::ranges::find_if(s.groups, FindMissing);
    return urgent != s.groups.end() && urgent->priority > least;
}

// Who waits for a file that is recalled: until the server has answered it may come, and can't be asked for again.
std::vector<const Group*> ListHeldUp() {
    std::vector<const Group*> groups;
    for (const u32 version : std::span(s.asked).first(s.asked.size() - GetOwed().size()))
        if (version != FLUSH_MARK)
            std::ranges::copy(s.files.at(version)->groups, std::back_inserter(groups));
    return groups;
}

// Asks the server for what is missing, the most urgent first. A request is only begun when there is room for a full
// one.
void Ask() {
    if (!s.hasServer || FcArchiveIsFull())
        return;
    if (KeepsUrgentWaiting())
        Recall();
    // Nothing overtakes what is recalled that is less urgent, or may depend on it.
    const std::vector<const Group*> heldUp = ListHeldUp();
    u32 lowest = 0;
    for (const Group* group : heldUp)
        lowest = std::max(lowest, group->priority);
    u32 count = u32(GetOwed().size());
    std::vector<FcWanted> batch;
    const auto hasRoom = [&] { return MAX_ASKED - count >= (batch.empty() ? FcFilesPerRequest : 1); };
    for (Group& group : s.groups) {
        if (group.priority < lowest || !hasRoom())
            break;
        if (std::ranges::find(heldUp, &group) != heldUp.end())
            continue;
        for (File* file; hasRoom() && (file = FindMissing(group));) {
            if (!CountAsked())
                FcSrvSetBusy(true);
            file->state = File::Asked;
            s.asked.push_back(file->id.versionId);
            ++count;
            batch.push_back({file->id.versionId, file->baseId});
            if (batch.size() == FcFilesPerRequest)
                FcSrvSendRequest(std::exchange(batch, {}));
        }
    }
    if (!batch.empty())
        FcSrvSendRequest(batch);
}

void Prepare(Group& group) {
    if (!group.isExpanded && s.list.state == List::Ready)
        Expand(group);
    if (!group.isExpanded || group.left)
        return;
    Tell(group);
    RemoveGroup(&group);
}

void Pump() {
    for (auto group = s.groups.begin(); group != s.groups.end();)
        Prepare(*group++);
    Ask();
}

void LookAgain() {
    for (Group& group : s.groups)
        group.next = 0;
}

// Places of s.asked whose files will not come.
void TakeBack(size_t first, size_t end) {
    const std::vector<u32> versions(s.asked.begin() + ptrdiff_t(first), s.asked.begin() + ptrdiff_t(end));
    s.asked.erase(s.asked.begin() + ptrdiff_t(first), s.asked.begin() + ptrdiff_t(end));
    for (u32 version : versions) {
        if (version == FLUSH_MARK)
            continue;
        File& file = *s.files.at(version);
        file.state = File::Missing;
        if (file.groups.empty())
            Remove(file);
    }
    LookAgain();
    if (!CountAsked())
        FcSrvSetBusy(false);
}

Group& AddGroup(u32 priority, u32 options) {
    auto place = s.groups.end();                        // mostly near it: thousands of files can be missed at once
    while (place != s.groups.begin() && std::prev(place)->priority < priority)
        --place;
    return *s.groups.insert(place, Group{0, nullptr, nullptr, priority, options});
}

// For one version that the program itself needs, before everything else.
Group& AddOwnGroup(const FcVersion& id) {
    Group& group = *s.groups.insert(s.groups.begin(), Group{0, nullptr, nullptr, FIRST_OF_ALL, 0, true});
    Need(group, id);
    return group;
}

// The ids are counted for each context, so that a replay makes the same ones.
void SetOwner(Group& group) {
    group.owner = PropGetThreadTable();
    group.context = group.owner ? EvtGetContext() : nullptr;
    do
        group.id = u32(reinterpret_cast<uintptr_t>(PropGet(PropFileCache))) + 1;
    while (!group.id);
    PropSet(PropFileCache, reinterpret_cast<void*>(uintptr_t(group.id)));
}

std::list<Group>::iterator FindGroup(u32 id) {
    if (!id)
        return s.groups.end();
    return std::ranges::find_if(s.groups, [id, owner = PropGetThreadTable()](const Group& group) {
        return group.id == id && group.owner == owner;
    });
}

void Cancel(Group& group) {
    for (const std::shared_ptr<File>& file : group.files) {
        if (!std::erase(file->groups, &group))
            continue;                                   // it is done
        if (file->state == File::Arrived)
            FcArchiveSetPriority(file->id.versionId, HighestPriority(*file));
        UpdateCount(*file);
        if (file->groups.empty() && file->state != File::Asked)
            Remove(*file);
    }
    RemoveGroup(&group);
}

void FlushIfIdle() {
    if (s.groups.empty() && !GetOwed().empty())
        Recall();
}

// The dependency list

// What comes in while the cache ends is stored, but the list isn't read any more.
void ReadList() {
    if (s.listTimer)
        ExeTimerSetTime(s.listTimer, 0);
}

void LoadListWhenDue() {
    if (s.list.state != List::Unknown || !s.versions.list || !s.hasRequests)
        return;
    s.list.state = List::Loading;
    ReadList();
}

void ListFailed() {
    if (++s.list.failures == MAX_FAILURES) {
        LogPrintf(LOG_ERROR, "No usable list of the files could be fetched");
        s.list.state = List::Failed;
        return;
    }
    if (s.list.failures > 1)
        FcSrvDropCurrent();
    ReadList();
}

// Reads the list when the archive has it, else gets it first.
s32 OnListTimer(void*) {
    std::unique_lock lock(FcLock);
    const FcVersion list = {s.versions.list, FcListFile};
    u32 baseId;
    if (FcArchiveCheck(list, FIRST_OF_ALL, &baseId) != FcHeld::Complete) {
        AddOwnGroup(list);
        if (s.list.failures)
            s.files.at(list.versionId)->baseId = 0;
        Pump();
        return ExeTimerNever;
    }
    lock.unlock();
    const FcDepError error = FcArchiveReadList(list.versionId);
    if (!error)
        FcArchiveSweep();
    lock.lock();
    if (error) {
        LogPrintf(LOG_ERROR, "File %#x:%#x corrupt (%u)", list.versionId, list.fileId, u32(error));
        ListFailed();
    } else {
        s.list.state = List::Ready;
        Pump();
    }
    return ExeTimerNever;
}

// Requests end with the context that made them.
[[maybe_unused]] const bool s_registered = [] {
    PropRegisterDestroyer(PropFileCache, [](void*) {
        const std::lock_guard guard(FcLock);
        for (auto group = s.groups.begin(); group != s.groups.end();)
            if (Group& each = *group++; each.owner == PropGetThreadTable())
                Cancel(each);
        FlushIfIdle();
    });
    return true;
}();

}  // namespace

// Calls of the servers and the store

void FcSetServer(const FcVersions* versions) {
    s.hasServer = versions != nullptr;
    if (!versions)
        return TakeBack(0, s.asked.size());
    if (!s.versions.build)
        s.versions = *versions;
    LoadListWhenDue();
    Pump();
}

bool FcDeliver(FcDelivery&& delivery) {
    const auto found = s.files.find(delivery.versionId);
    const auto asked = std::ranges::find(s.asked, delivery.versionId);
    if (found == s.files.end() || asked == s.asked.end())
        return false;
    s.asked.erase(asked);
    File& file = *found->second;
    file.state = File::Arrived;
    SetFinished(file, true);
    FcArchiveDeliver(file.id, file.baseId, HighestPriority(file), std::move(delivery));
    if (file.groups.empty())
        Remove(file);                                   // kept all the same: somebody may need it again
    if (!CountAsked())
        FcSrvSetBusy(false);
    Ask();
    return true;
}

// The server answers with the file that it was sending when it heard of the flush. That one still comes whole; what was
// asked for behind it doesn't.
void FcOnServerFlush(u32 versionId) {
    const auto mark = std::ranges::find(s.asked, FLUSH_MARK);
    if (mark == s.asked.end())
        return;
    const auto last = std::find(s.asked.begin(), mark, versionId);
    TakeBack(last == mark ? 0 : size_t(last - s.asked.begin()) + 1, size_t(mark - s.asked.begin()) + 1);
    Ask();
}

void FcOnNotSent() {
    if (s.asked.empty() || s.asked[0] == FLUSH_MARK)
        return;
    const std::shared_ptr<File> file = s.files.at(s.asked[0]);
    if (++file->failures < MAX_FAILURES)
        return;
    LogPrintf(LOG_ERROR, "File %#x:%#x is listed, but no server sends it", file->id.versionId, file->id.fileId);
    if (file->id.versionId == s.versions.list)
        s.list.state = List::Failed;
    s.asked.erase(s.asked.begin());
    Done(*file);
}

void FcOnStored(u32 versionId) {
    if (const auto found = s.files.find(versionId); found != s.files.end())
        Done(*found->second);
    if (versionId == s.versions.list && s.list.state == List::Loading)
        ReadList();
    Ask();
}

void FcReportCorrupt(u32 versionId) {
    const auto found = s.files.find(versionId);
    if (found == s.files.end())
        return;
    File& file = *found->second;
    file.state = File::Missing;
    file.baseId = 0;
    const bool isList = versionId == s.versions.list;
    if (++file.failures == MAX_FAILURES) {
        LogPrintf(LOG_ERROR, "File %#x:%#x arrives damaged from every server", versionId, file.id.fileId);
        if (isList)
            s.list.state = List::Failed;
        Done(file);
    } else {
        LookAgain();
        if (file.failures > 1)
            FcSrvDropCurrent();
    }
    Ask();
}

void FcOnRoom() { Ask(); }

// Calls of the program

void FcInit(HArchive archive, bool fullNames) {
    ExeTimerCreate(s.listTimer, OnListTimer, ExeTimerNever, nullptr, nullptr);
    FcArchiveInit(archive);
    FcSrvInit(fullNames);
}

void FcShutdown() {
    if (!s.listTimer)
        return;
    FcSrvShutdown();
    std::unique_lock lock(FcLock);
    ExeTimer* const listTimer = std::exchange(s.listTimer, nullptr);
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
    s.hasRequests = true;
    LoadListWhenDue();
    Group& group = AddGroup(priority, options);
    group.fileIds.assign(fileIds.begin(), fileIds.end());
    SetOwner(group);
    const u32 id = group.id;
    Prepare(group);
    Ask();
    return id;
}

u32 FcRequestUpdateFile() {
    const std::lock_guard guard(FcLock);
    ASSERT(s.versions.build);
    Group& group = AddOwnGroup({s.versions.build, FcUpdateFile});
    SetOwner(group);
    const u32 id = group.id;
    Pump();
    return id;
}

void FcCancelRequest(u32 request) {
    const std::lock_guard guard(FcLock);
    const auto group = FindGroup(request);
    if (group == s.groups.end())
        return;
    Cancel(*group);
    FlushIfIdle();
}

FcState FcGetRequestState(u32 request) {
    const std::lock_guard guard(FcLock);
    if (request ? FindGroup(request) == s.groups.end() : s.groups.empty())
        return FcState::Done;
    return s.list.state == List::Failed ? FcState::Failed : FcSrvGetState();
}

FcState FcGetServerState(u32* build) {
    const std::lock_guard guard(FcLock);
    *build = s.versions.build;
    return *build ? FcState::Done : FcSrvGetState();
}

FcState FcGetProgress(FcProgress& out) {
    const std::lock_guard guard(FcLock);
    out = s.progress;
    const auto arriving = s.files.find(FcSrvGetTransfer(out));
    out.isReceiving = arriving != s.files.end() && arriving->second->isCounted && !arriving->second->isFinished;
    out.isOpen = !s.versions.build || !std::ranges::all_of(s.groups, &Group::isExpanded);
    return s.versions.build && s.groups.empty() && s.files.empty() ? FcState::Done : FcSrvGetState();
}

bool FcListMissing(u32& next, std::vector<u32>& fileIds) {
    constexpr u32 atOnce = 1'000;                       // so that no frame has to wait
    TArray<FcVersion> files;
    FcDepListAll(files, next, atOnce);
    next += u32(files.Count());
    const std::lock_guard guard(FcLock);
    for (const FcVersion& file : files)
        if (!FcArchiveHas(file))
            fileIds.push_back(file.fileId);
    return !files.IsEmpty();
}

void FcSetMode(const FcMode& mode) {
    const std::lock_guard guard(FcLock);
    FcArchiveSetMode(mode);
    FcSrvSetInteractive(mode.isInteractive);
}
