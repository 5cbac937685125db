#pragma once
#include "Base/rtl/Types.h"

#include <functional>
#include <vector>

// What is missed comes in this order: what the player has just asked for, the world around him, what he hears.
enum FileTurn : u32 { FILE_ASKED_FOR, FILE_SEEN, FILE_HEARD };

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

    // One that could not be opened; told once. 0, a path's id, never comes.
    void Add(u32 fileId, FileTurn turn = FILE_SEEN);
    void Remove(u32 fileId);            // it isn't shown any more
    void Clear();

private:
    friend bool FileTellArrivals();
    const std::function<void(u32)> m_onArrival;
};

struct FileMissed { u32 fileId; FileTurn turn; };
std::vector<FileMissed> FileTakeMissed();   // what somebody has begun to wait for since the last call
bool FileIsAwaited(u32 fileId);
void FileHasArrived(u32 fileId);        // any thread: it can be opened now
// Once a frame: tells who waits. Showing a file takes time, so that some may have to wait for the next frame: then it
// is true.
bool FileTellArrivals();
