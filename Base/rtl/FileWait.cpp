/*
 * Keeps track of who waits for which file and calls them back once it has arrived. Add registers a
 * waiter and notes the first miss of a file for FileTakeMissed. FileHasArrived only queues the id
 * under the lock; FileTellArrivals later takes ids from that queue and runs the callbacks. The
 * other lists have no lock, so they belong to one thread.
 */
#include "Base/rtl/FileWait.h"

#include "Base/rtl/File.h"
#include "Base/rtl/Time.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <map>
#include <mutex>

namespace {

constexpr u32 BUDGET_MS = 4;            // of a frame

struct State {
    std::multimap<u32, FileWaits*> waits;
    std::deque<FileWaits*> due;         // of these, who is told next
    std::vector<FileMissed> missed;
    std::atomic<bool> hasNews = false;
    std::mutex lock;                    // of what has arrived
    std::deque<u32> arrived;
};
State& s = *new State;                  // those who wait may be static objects

}  // namespace

void FileWaits::Add(u32 fileId, FileTurn turn) {
    const auto [first, end] = s.waits.equal_range(fileId);
    if (!fileId || std::any_of(first, end, [this](const auto& wait) { return wait.second == this; }))
        return;
    if (first == end) {
        const std::lock_guard guard(s.lock);
        // Must come before the check below: an arrival dropped here is found by that check, and a
        // later one stays queued.
        std::erase(s.arrived, fileId);  // a version that is gone again
    }
    s.waits.emplace(fileId, this);
    // It may have come since it was looked for.
    if (FileHasDefaultArchive() && FileArchiveHasStream(nullptr, fileId, 0))
        FileHasArrived(fileId);
    else if (first == end)
        s.missed.push_back({fileId, turn});
}

void FileWaits::Remove(u32 fileId) {
    const auto [first, end] = s.waits.equal_range(fileId);
    const auto own = std::find_if(first, end, [this](const auto& wait) { return wait.second == this; });
    if (own != end)
        s.waits.erase(own);
}

void FileWaits::Clear() {
    std::erase_if(s.waits, [this](const auto& wait) { return wait.second == this; });
    // FileTellArrivals has already moved these out of waits, and would otherwise call a destroyed
    // object.
    std::erase(s.due, this);
}

std::vector<FileMissed> FileTakeMissed() { return std::exchange(s.missed, {}); }
bool FileIsAwaited(u32 fileId) { return s.waits.contains(fileId); }

void FileHasArrived(u32 fileId) {
    const std::lock_guard guard(s.lock);
    s.arrived.push_back(fileId);
    // Set under the lock, so that FileTellArrivals can't reset it after seeing an empty queue.
    s.hasNews = true;
}

bool FileTellArrivals() {
    if (!s.hasNews)
        return false;
    const u32 start = TimeGetRealMs();
    // At least one file is handled per call. With two files of 3 ms each, both are told, as 3 < 4,
    // then the loop ends at 6.
    do {
        u32 fileId;
        {
            const std::lock_guard guard(s.lock);
            if (s.arrived.empty()) {
                s.hasNews = false;
                return false;
            }
            fileId = s.arrived.front();
            s.arrived.pop_front();
        }
        const auto [first, end] = s.waits.equal_range(fileId);
        for (auto wait = first; wait != end; ++wait)
            s.due.push_back(wait->second);
        // Erased before the callbacks, which may call Add for the same id again.
        s.waits.erase(first, end);
        while (!s.due.empty()) {        // each may end others, and itself
            // A copy, because the callback may destroy its FileWaits.
            const auto onArrival = s.due.front()->m_onArrival;
            s.due.pop_front();
            onArrival(fileId);
        }
    } while (TimeGetRealMs() - start < BUDGET_MS);
    return true;
}
