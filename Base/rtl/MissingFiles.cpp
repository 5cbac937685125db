#include "Base/rtl/MissingFiles.h"

#include "Base/rtl/File.h"
#include "Base/rtl/Time.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <map>
#include <mutex>
#include <optional>
#include <unordered_map>

namespace {

constexpr u32 BUDGET_MS = 4;    // time for the callbacks in each frame

// An object that is waiting for a file.
struct Waiter {
    MissingFiles* object;
    u32           priority;
};

struct State {
    std::multimap<u32, Waiter>   waiters;              // by file
    std::deque<MissingFiles*>    objectsToNotify;      // about the file that FileNotifyArrivals is reporting
    std::unordered_map<u32, u32> requestPriorities;    // by file; requesting a file again doesn't make it more urgent
    std::vector<u32>             changedFiles;         // for FileTakeChangedPriorities
    u32                          frameNumber = 0;
    std::atomic<bool>            hasArrivals = false;
    std::mutex                   arrivedFilesLock;
    std::deque<u32>              arrivedFiles;
};
State& s_state = *new State;    // never destroyed, because static objects may have a MissingFiles

// Discards an arrival that hasn't been reported yet.
void ForgetArrival(u32 fileId) {
    const std::lock_guard guard(s_state.arrivedFilesLock);
    std::erase(s_state.arrivedFiles, fileId);
}

// Files that the player requests in a later frame get a higher priority, so that the newest come first. But a file that
// is requested again keeps its old priority.
u32 ChoosePriority(u32 fileId, FileUse use) {
    const u32 priority = FileGetPriorityFor(use);
    if (use != FILE_USE_REQUESTED)
        return priority;
    const auto [stored, isNew] = s_state.requestPriorities.try_emplace(fileId, priority);
    return stored->second;
}

// Returns true if an object is already waiting for a file at least as urgently as this use requires. The value of a
// FileUse is the lowest priority that it can give a file, so the two can be compared.
bool IsAtLeastAsUrgent(const Waiter& waiter, FileUse use) { return waiter.priority >= use; }

// Returns null if the object isn't waiting for the file.
Waiter* FindWaiter(u32 fileId, const MissingFiles* object) {
    const auto [first, end] = s_state.waiters.equal_range(fileId);
    const auto found = std::find_if(first, end, [=](const auto& entry) { return entry.second.object == object; });
    return found == end ? nullptr : &found->second;
}

// Returns the next file that has arrived, and removes it from the list. Returns nothing if there is none.
std::optional<u32> TakeArrival() {
    const std::lock_guard guard(s_state.arrivedFilesLock);
    if (s_state.arrivedFiles.empty()) {
        s_state.hasArrivals = false;
        return {};
    }
    const u32 fileId = s_state.arrivedFiles.front();
    s_state.arrivedFiles.pop_front();
    return fileId;
}

}  // namespace

void MissingFiles::Add(u32 fileId, FileUse use) {
    if (!fileId)
        return;
    Waiter* const existing = FindWaiter(fileId, this);
    if (existing && IsAtLeastAsUrgent(*existing, use))
        return;
    const bool isFirstWaiter = !s_state.waiters.contains(fileId);
    if (isFirstWaiter)
        ForgetArrival(fileId);          // of an earlier version of the file, which has been removed since

    const u32 priority = ChoosePriority(fileId, use);
    if (priority > FileGetPriority(fileId))
        s_state.changedFiles.push_back(fileId);     // the download adopts the new priority in the next frame
    if (existing)
        existing->priority = priority;
    else
        s_state.waiters.emplace(fileId, Waiter{this, priority});

    // The file may have arrived after the caller tried to open it.
    if (FileHasDefaultArchive() && FileArchiveHasStream(nullptr, fileId, 0))
        FileMarkArrived(fileId);
}

void MissingFiles::Remove(u32 fileId) {
    const auto [first, end] = s_state.waiters.equal_range(fileId);
    const auto existing = std::find_if(first, end, [this](const auto& entry) { return entry.second.object == this; });
    if (existing == end)
        return;
    s_state.waiters.erase(existing);
    s_state.changedFiles.push_back(fileId);
}

void MissingFiles::Clear() {
    std::erase_if(s_state.waiters, [this](const auto& entry) {
        const auto& [fileId, waiter] = entry;
        if (waiter.object != this)
            return false;
        s_state.changedFiles.push_back(fileId);
        return true;
    });
    std::erase(s_state.objectsToNotify, this);
}

u32 FileGetPriority(u32 fileId) {
    u32 priority = 0;
    const auto [first, end] = s_state.waiters.equal_range(fileId);
    for (auto entry = first; entry != end; ++entry)
        priority = std::max(priority, entry->second.priority);
    return priority;
}

u32 FileGetPriorityFor(FileUse use) { return use == FILE_USE_REQUESTED ? use + s_state.frameNumber : use; }

std::vector<u32> FileTakeChangedPriorities() {
    ++s_state.frameNumber;
    for (const u32 fileId : s_state.changedFiles)
        if (FileGetPriority(fileId) < FILE_USE_REQUESTED)
            s_state.requestPriorities.erase(fileId);
    return std::exchange(s_state.changedFiles, {});
}

void FileMarkArrived(u32 fileId) {
    const std::lock_guard guard(s_state.arrivedFilesLock);
    s_state.arrivedFiles.push_back(fileId);
    s_state.hasArrivals = true;
}

bool FileNotifyArrivals() {
    if (!s_state.hasArrivals)
        return false;
    const u32 startTime = TimeGetRealMs();
    do {
        const std::optional<u32> arrival = TakeArrival();
        if (!arrival)
            return false;
        const u32 fileId = *arrival;
        const auto [first, end] = s_state.waiters.equal_range(fileId);
        for (auto entry = first; entry != end; ++entry)
            s_state.objectsToNotify.push_back(entry->second.object);
        s_state.waiters.erase(first, end);
        s_state.changedFiles.push_back(fileId);
        // A callback may destroy any of the objects, including its own. They then remove themselves from the list.
        while (!s_state.objectsToNotify.empty()) {
            const auto onArrival = s_state.objectsToNotify.front()->m_onArrival;
            s_state.objectsToNotify.pop_front();
            onArrival(fileId);
        }
    } while (TimeGetRealMs() - startTime < BUDGET_MS);
    return true;                        // more files may have arrived
}
