#pragma once
#include "Base/rtl/Types.h"

#include <functional>
#include <vector>

// What is missed comes in this order: what the game can't go on without; what the player has just asked for, the newest
// first; the world around him; what he hears. A file that several miss has the turn of the most urgent one. Less than 2
// is what nobody waits for.
enum FileTurn : u32 { FILE_HEARD = 2, FILE_SEEN, FILE_ASKED_FOR, FILE_NEEDED = 0x8000'0000 };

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

// For whoever fetches them. The most urgent file has the highest number; 0: nobody waits for it.
u32 FileGetUrgency(u32 fileId);
u32 FileGetUrgencyOf(FileTurn turn);        // of one that is missed now
std::vector<u32> FileTakeChanged();         // whose urgency may be another one than at the last call, once a frame
void FileHasArrived(u32 fileId);        // any thread: it can be opened now
// Once a frame: tells who waits. Showing a file takes time, so that some may have to wait for the next frame: then it
// is true.
bool FileTellArrivals();
