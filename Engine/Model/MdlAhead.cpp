#include "Engine/Model/MdlAhead.h"
#include "Base/Platform/ExeThread.h"

#include <algorithm>
#include <deque>
#include <mutex>

namespace {

struct FileRead {
    u32 fileId;
    MdlFileContent content;
};
std::mutex s_lock;                                // protects the next four variables
std::deque<u32> s_requestedFiles;                 // the first one is being read
std::deque<FileRead> s_readFiles;
bool s_isEnabled, s_isRunning;

HostWaitable* s_thread;                           // ends when there are no more requests

// Runs in a thread of its own until there are no more requests.
u32 ReadRequestedFiles(ExeThreadRecord&) {
    std::unique_lock guard(s_lock);
    while (!s_requestedFiles.empty()) {
        // The request stays in the list while the file is read, so that the file isn't requested again.
        const u32 fileId = s_requestedFiles.front();
        guard.unlock();
        MdlFileContent content = MdlReadFile(MdlFileIdToName(fileId).c_str(), MDL_WANT_BOTH);
        guard.lock();
        if (s_isEnabled)
            s_readFiles.push_back({fileId, std::move(content)});
        // MdlAheadSetEnabled cancels all requests, and then waits for this thread. So the list is either empty, or
        // still begins with this file.
        const bool isCancelled = s_requestedFiles.empty();
        if (!isCancelled)
            s_requestedFiles.pop_front();
    }
    s_isRunning = false;
    return 0;
}

void WaitForThread() {
    if (!s_thread)
        return;
    HostWait(&s_thread, 1, HostForever);
    HostWaitableClose(std::exchange(s_thread, nullptr));
}

}  // namespace

std::vector<u32> MdlAheadSetEnabled(bool isEnabled) {
    std::vector<u32> cancelledFiles;
    {
        const std::lock_guard guard(s_lock);
        if (s_isEnabled == isEnabled)
            return {};
        s_isEnabled = isEnabled;
        cancelledFiles.assign(s_requestedFiles.begin(), s_requestedFiles.end());
        for (const FileRead& file : s_readFiles)
            cancelledFiles.push_back(file.fileId);
        s_requestedFiles.clear();
        s_readFiles.clear();
    }
    WaitForThread();
    return cancelledFiles;
}

bool MdlAheadIsEnabled() { return s_isEnabled; }

void MdlAheadRequestFile(u32 fileId) {
    {
        const std::lock_guard guard(s_lock);
        if (std::ranges::find(s_requestedFiles, fileId) != s_requestedFiles.end() ||
            std::ranges::find(s_readFiles, fileId, &FileRead::fileId) != s_readFiles.end())
            return;
        s_requestedFiles.push_back(fileId);
        if (std::exchange(s_isRunning, true))
            return;                               // the thread also reads this file
    }
    WaitForThread();                              // the previous thread has no more requests, and ends
    s_thread = ExeThreadCreate(ReadRequestedFiles, nullptr, u"MdlAhead");
}

bool MdlAheadTakeFile(u32& fileId, MdlFileContent& content) {
    const std::lock_guard guard(s_lock);
    if (s_readFiles.empty())
        return false;
    fileId = s_readFiles.front().fileId;
    content = std::move(s_readFiles.front().content);
    s_readFiles.pop_front();
    return true;
}
