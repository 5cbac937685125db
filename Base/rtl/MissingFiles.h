#pragma once
#include "Base/rtl/Types.h"

#include <functional>
#include <vector>

// What is missed comes in this order: what the game can't go on without; what the player has just asked for, the newest
// first; the world around him; what he hears. A file that several miss has the turn of the most urgent one. Less than 2
// is what nobody waits for.
enum FileUse : u32 { FILE_USE_SOUND = 2, FILE_USE_WORLD, FILE_USE_REQUESTED, FILE_USE_REQUIRED = 0x8000'0000 };

// Files of the default archive that somebody misses. Whoever shows a stand-in, because a file isn't there, is told when
// it has come, and shows it:
//
//     MissingFiles m_missing{[this](u32 fileId) { Load(fileId); }};
//     ...
//     if (!file)
//         m_missing.Add(fileId);
//
// In the event context that has the windows only. Waiting costs nothing while nothing comes.
class MissingFiles {
public:
    explicit MissingFiles(std::function<void(u32 fileId)> onArrival) : m_onArrival(std::move(onArrival)) {}
    ~MissingFiles() { Clear(); }
    MissingFiles(const MissingFiles&) = delete;
    MissingFiles& operator=(const MissingFiles&) = delete;

    // One that could not be opened; told once. 0, a path's id, never comes.
    void Add(u32 fileId, FileUse turn = FILE_USE_WORLD);
    void Remove(u32 fileId);            // it isn't shown any more
    void Clear();

private:
    friend bool FileNotifyArrivals();
    const std::function<void(u32)> m_onArrival;
};

// For whoever fetches them. The most urgent file has the highest number; 0: nobody waits for it.
u32 FileGetPriority(u32 fileId);
u32 FileGetPriorityFor(FileUse turn);            // of one that is missed now
std::vector<u32> FileTakeChangedPriorities();    // whose urgency may be another one than at the last call, once a frame
void FileMarkArrived(u32 fileId);       // any thread: it can be opened now
// Once a frame: tells who waits. Showing a file takes time, so that some may have to wait for the next frame: then it
// is true.
bool FileNotifyArrivals();
