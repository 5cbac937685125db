#include "Base/rtl/MissingFiles.h"

#include "Base/rtl/File.h"
#include "Base/rtl/Time.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <map>
#include <mutex>
#include <unordered_map>

namespace {

constexpr u32 BUDGET_MS = 4;            // of a frame

struct Wait {
    MissingFiles* who;
    u32 urgency;
};

struct State {
    std::multimap<u32, Wait> waits;     // by file
    std::deque<MissingFiles*> due;      // of these, who is told next
    std::unordered_map<u32, u32> asked; // the urgency of what is asked for: to draw it anew doesn't change that
    std::vector<u32> changed;
    u32 frame = 0;
    std::atomic<bool> hasNews = false;
    std::mutex lock;                    // of what has arrived
    std::deque<u32> arrived;
};
State& s = *new State;                  // those who wait may be static objects

}  // namespace

void MissingFiles::Add(u32 fileId, FileUse turn) {
    const auto [first, end] = s.waits.equal_range(fileId);
    const auto own = std::find_if(first, end, [this](const auto& wait) { return wait.second.who == this; });
    if (!fileId || (own != end && own->second.urgency >= turn))
        return;
    if (first == end) {
        const std::lock_guard guard(s.lock);
        std::erase(s.arrived, fileId);  // a version that is gone again
    }
    u32 urgency = FileGetPriorityFor(turn);
    if (turn == FILE_USE_REQUESTED)
        urgency = s.asked.try_emplace(fileId, urgency).first->second;
    if (urgency > FileGetPriority(fileId))
        s.changed.push_back(fileId);
    if (own != end)
        own->second.urgency = urgency;
    else
        s.waits.emplace(fileId, Wait{this, urgency});
    // It may have come since it was looked for.
    if (FileHasDefaultArchive() && FileArchiveHasStream(nullptr, fileId, 0))
        FileMarkArrived(fileId);
}

void MissingFiles::Remove(u32 fileId) {
    const auto [first, end] = s.waits.equal_range(fileId);
    const auto own = std::find_if(first, end, [this](const auto& wait) { return wait.second.who == this; });
    if (own == end)
        return;
    s.waits.erase(own);
    s.changed.push_back(fileId);
}

void MissingFiles::Clear() {
    std::erase_if(s.waits, [this](const auto& wait) {
        if (wait.second.who != this)
            return false;
        s.changed.push_back(wait.first);
        return true;
    });
    std::erase(s.due, this);
}

u32 FileGetPriority(u32 fileId) {
    u32 urgency = 0;
    const auto [first, end] = s.waits.equal_range(fileId);
    for (auto wait = first; wait != end; ++wait)
        urgency = std::max(urgency, wait->second.urgency);
    return urgency;
}

u32 FileGetPriorityFor(FileUse turn) { return turn == FILE_USE_REQUESTED ? turn + s.frame : turn; }

std::vector<u32> FileTakeChangedPriorities() {
    ++s.frame;
    for (const u32 fileId : s.changed)
        if (FileGetPriority(fileId) < FILE_USE_REQUESTED)
            s.asked.erase(fileId);
    return std::exchange(s.changed, {});
}

void FileMarkArrived(u32 fileId) {
    const std::lock_guard guard(s.lock);
    s.arrived.push_back(fileId);
    s.hasNews = true;
}

bool FileNotifyArrivals() {
    if (!s.hasNews)
        return false;
    const u32 start = TimeGetRealMs();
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
            s.due.push_back(wait->second.who);
        s.waits.erase(first, end);
        s.changed.push_back(fileId);
        while (!s.due.empty()) {        // each may end others, and itself
            const auto onArrival = s.due.front()->m_onArrival;
            s.due.pop_front();
            onArrival(fileId);
        }
    } while (TimeGetRealMs() - start < BUDGET_MS);
    return true;
}
