#include "Engine/Model/MdlAhead.h"
#include "Base/Platform/ExeThread.h"

#include <algorithm>
#include <deque>
#include <mutex>

namespace {

struct Read {
    u32 fileId;
    MdlFileContent content;
};
std::mutex s_lock;                                // of these four
std::deque<u32> s_wanted;                         // the one under way is the first
std::deque<Read> s_read;
bool s_isOn, s_isRunning;

HostWaitable* s_thread;                           // ends when nothing is left to be read

u32 ReadWanted(ExeThreadRecord&) {
    std::unique_lock guard(s_lock);
    while (!s_wanted.empty()) {
        const u32 fileId = s_wanted.front();
        guard.unlock();
        MdlFileContent content = MdlReadFile(MdlFileIdToName(fileId).c_str(), MDL_WANT_BOTH);
        guard.lock();
        if (s_isOn)
            s_read.push_back({fileId, std::move(content)});
        if (!s_wanted.empty())
            s_wanted.pop_front();
    }
    s_isRunning = false;
    return 0;
}

void AwaitThread() {
    if (!s_thread)
        return;
    HostWait(&s_thread, 1, HostForever);
    HostWaitableClose(std::exchange(s_thread, nullptr));
}

}  // namespace

std::vector<u32> MdlAheadSetEnabled(bool on) {
    std::vector<u32> files;
    {
        const std::lock_guard guard(s_lock);
        if (std::exchange(s_isOn, on) == on)
            return {};
        files.assign(s_wanted.begin(), s_wanted.end());
        for (const Read& read : s_read)
            files.push_back(read.fileId);
        s_wanted.clear();
        s_read.clear();
    }
    AwaitThread();
    return files;
}

bool MdlAheadIsEnabled() { return s_isOn; }

void MdlAheadRequestFile(u32 fileId) {
    {
        const std::lock_guard guard(s_lock);
        if (std::ranges::find(s_wanted, fileId) != s_wanted.end() ||
            std::ranges::find(s_read, fileId, &Read::fileId) != s_read.end())
            return;
        s_wanted.push_back(fileId);
        if (std::exchange(s_isRunning, true))
            return;
    }
    AwaitThread();                                // the last one has nothing left to do
    s_thread = ExeThreadCreate(ReadWanted, nullptr, u"MdlAhead");
}

bool MdlAheadTakeFile(u32& fileId, MdlFileContent& content) {
    const std::lock_guard guard(s_lock);
    if (s_read.empty())
        return false;
    fileId = s_read.front().fileId;
    content = std::move(s_read.front().content);
    s_read.pop_front();
    return true;
}
