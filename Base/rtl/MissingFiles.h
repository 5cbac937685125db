#pragma once
#include "Base/rtl/Types.h"

#include <functional>
#include <vector>

// The purpose for which a missing file is needed. Files are downloaded in this order: those that the game can't
// continue without, those that the player has just requested (the newest first), the world around the player, and
// sounds. If a file is missing in several places, the most urgent use decides. Priorities below these are for files
// that nothing is waiting for.
enum FileUse : u32 { FILE_USE_SOUND = 2, FILE_USE_WORLD, FILE_USE_REQUESTED, FILE_USE_REQUIRED = 0x8000'0000 };

// Content files that are missing from the default archive. Code that shows a placeholder for a missing file is notified
// when the file has arrived, and can then show it:
//
//     MissingFiles m_missing{[this](u32 fileId) { Load(fileId); }};
//     ...
//     if (!file)
//         m_missing.Add(fileId);
//
// Use this class only in the event context of the user interface. Waiting for a file costs no time until it arrives.
class MissingFiles {
public:
    explicit MissingFiles(std::function<void(u32 fileId)> onArrival) : m_onArrival(std::move(onArrival)) {}
    ~MissingFiles() { Clear(); }
    MissingFiles(const MissingFiles&) = delete;
    MissingFiles& operator=(const MissingFiles&) = delete;

    // Adds a file that couldn't be opened. The callback is called once when it arrives. An id of 0 is ignored: it means
    // a file on disk, which is never downloaded.
    void Add(u32 fileId, FileUse use = FILE_USE_WORLD);
    void Remove(u32 fileId);            // when the file is no longer needed
    void Clear();

private:
    friend bool FileNotifyArrivals();
    const std::function<void(u32)> m_onArrival;
};

// For the file cache. Higher priorities are more urgent; 0 means that nothing is waiting for the file.
u32 FileGetPriority(u32 fileId);
u32 FileGetPriorityFor(FileUse use);             // the priority of a file that is reported as missing now
std::vector<u32> FileTakeChangedPriorities();    // files whose priority may have changed since the last frame
void FileMarkArrived(u32 fileId);                // call this on any thread when the file can be opened
// Calls the callbacks for files that have arrived. Call this function once a frame. Loading files takes time, so some
// callbacks may have to wait for the next frame; the result is true then.
bool FileNotifyArrivals();
