#pragma once
#include "Base/rtl/Types.h"

#include <functional>
#include <vector>

// Files of the default archive that somebody misses. Whoever shows a stand-in, because a file isn't there, is told when
// it has come, and shows it:
//
//     FileWaits m_missing{[this](u32 fileId) { Load(fileId); }};
//     ...
//     if (!file)
//         m_missing.Add(fileId);
//
// In the event context that has the windows only. Waiting costs nothing while nothing comes.
class FileWaits {
public:
    explicit FileWaits(std::function<void(u32 fileId)> onArrival) : m_onArrival(std::move(onArrival)) {}
    ~FileWaits() { Clear(); }
    FileWaits(const FileWaits&) = delete;
    FileWaits& operator=(const FileWaits&) = delete;

    void Add(u32 fileId);               // one that could not be opened; told once. 0, a path's id, never comes.
    void Remove(u32 fileId);            // it isn't shown any more
    void Clear();

private:
    friend bool FileTellArrivals();
    const std::function<void(u32)> m_onArrival;
};

std::vector<u32> FileTakeMissed();      // what somebody has begun to wait for since the last call: it is to come first
bool FileIsAwaited(u32 fileId);
void FileHasArrived(u32 fileId);        // any thread: it can be opened now
// Once a frame: tells who waits. Showing a file takes time, so that some may have to wait for the next frame: then it
// is true.
bool FileTellArrivals();
