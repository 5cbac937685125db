#pragma once
#include "Base/rtl/File.h"

#include <span>
#include <vector>

// The file cache: makes content files available in the archive. Callers request them by file id. Files that are missing
// in the archive, and the files they depend on, are downloaded from the file servers, the most urgent first.
//
// FcRequest keeps track of the requests, and FcDep of the dependencies. FcServer finds the servers and downloads from
// them. FcArchive decompresses the files, has them converted (DnBloat) and writes them into the archive (ExeFile, and
// Archive below it).

void FcInit(HArchive archive, bool fullNames);      // `fullNames`: look up the servers' names without search domains
void FcShutdown();                                  // when no event context is left; stores what has been received

enum class FcState : u32 {
    Searching = 0,
    Connecting = 1,
    Connected = 2,
    Done = 3,
    Failed = 4,             // no server can be reached, or none has a usable list of files
};

// Files with a higher priority are downloaded first. Among equal ones, the oldest request comes first.
constexpr u32 FcUrgent = 2;     // from this priority on, code or the player is waiting for the files
enum FcOption : u32 {
    FcPostEvent = 1,        // when the request is done, post an event with its id and code 0 to the context
    FcOnlyNamed = 2,        // without the files that these depend on
    FcEverything = 4,       // all files that the servers have
    FcOutdated = 8,         // also files of which the archive has an older version
    FcUncounted = 16,       // not included in the progress
};
// A request belongs to the event context that makes it, and is cancelled when the context is destroyed. It is done when
// all files that it needs are in the archive, except those that no server has. Request ids are never 0.
u32     FcRequestFiles(std::span<const u32> fileIds, u32 priority, u32 options = 0);
void    FcCancelRequest(u32 requestId);
FcState FcGetRequestState(u32 requestId);           // 0: the state of all requests, also of other contexts

// Returns Done as soon as the number of the newest program is known. `build` receives that number, which is also the
// program's file id.
FcState FcGetServerState(u32* build);
u32     FcRequestUpdateFile();                      // the newest program; call it only once its number is known

// Counters since the start. A version counts as finished when it has been received. It counts as ready when it is in
// the archive, or when it is no longer requested, even if the server is still sending it.
struct FcProgress {
    u32 fileReceived, fileSize;                     // bytes of the file being received; 0 if there is none
    bool isReceiving;                               // the file being received is in `requested`, but not in `finished`
    u32 finished;
    u32 finishedWithoutDownload;
    u32 ready;
    u32 requested;
    u64 received;                                   // bytes
    bool isOpen;                                    // the existing requests may need more versions
};
FcState FcGetProgress(FcProgress& progress);        // Done: there are no requests

struct FcMode {
    u32  lowestPriority = 0;                        // less urgent files are only stored as received, not prepared
    bool isThrottled = false;                       // a game is running: work in small steps
    bool isInteractive = false;                     // the game uses the same internet connection
};
void FcSetMode(const FcMode& mode);

// Lists files that the servers have and the archive lacks. Each call looks at some of them, beginning at `next`, which
// it moves forward. Returns false at the end.
bool FcListMissing(u32& next, std::vector<u32>& fileIds);

// Converts received files whose conversion needs an event context, one step per call. Call it in the context that
// called FcInit. Returns true if it has finished a file.
bool FcArchiveStep();
