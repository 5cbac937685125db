#pragma once
#include "Base/rtl/File.h"

#include <span>
#include <vector>

// The file cache: makes content files available in the archive. Callers name what they need by file id. What the
// archive lacks of that, and of the files it depends on, is fetched from the file servers, most urgent requests first.
//
// FcRequest knows who wants what, FcDep what depends on what. FcServer finds the servers and gets the files, FcArchive
// unpacks them, has them converted (DnBloat) and writes them into the archive (ExeFile, and Archive below it).

void FcInit(HArchive archive, bool fullNames);      // fullNames: no search domain is tried for the servers' names
void FcShutdown();                                  // when no event context is left; what has arrived is kept

enum class FcState : u32 {
    Searching = 0,
    Connecting = 1,
    Connected = 2,
    Done = 3,
    Failed = 4,             // no server can be reached, or none has a usable list of the files
};

// The highest priority comes first, and of equals the oldest request. From this one on somebody waits for it.
constexpr u32 FcUrgent = 2;
enum FcOption : u32 {
    FcPostEvent = 1,        // the context gets the request's id as a posted event with code 0 when it is done
    FcOnlyNamed = 2,        // without what the files depend on
    FcEverything = 4,       // all files that the servers know
    FcOutdated = 8,         // those too of which the archive has an older version
    FcUncounted = 16,       // the progress doesn't tell of it
};
// The request belongs to the event context that makes it, and goes with it. It is done when the archive holds all that
// could be had of it: files that the servers don't know count as had. Ids are never 0.
u32     FcRequestFiles(std::span<const u32> fileIds, u32 priority, u32 options = 0);
void    FcCancelRequest(u32 request);
FcState FcGetRequestState(u32 request);             // 0: of all requests, also of other contexts

// Done as soon as the newest program's number is known, which is also the file id of that program.
FcState FcGetServerState(u32* build);
u32     FcRequestUpdateFile();                      // the newest program; only when its number is known

// Since the start. A version counts as created when somebody first needs it, as finished when it has arrived, and as
// destroyed when it lies in the archive or nobody needs it any more, even if the server still sends it.
struct FcProgress {
    u32 fileReceived, fileSize;                     // bytes of the file that is arriving; 0 without one
    bool isReceiving;                               // that one is among those created and not finished
    u32 finished;
    u32 finishedWithoutDownload;
    u32 destroyed;
    u32 created;
    u64 received;                                   // bytes
    bool isOpen;                                    // more may be created for the requests that wait already
};
FcState FcGetProgress(FcProgress& out);             // Done: nothing is wanted

struct FcMode {
    u32  lowestPriority = 0;                        // what is less urgent is only kept as it arrives
    bool isThrottled = false;                       // a game is running: work in small steps
    bool isInteractive = false;                     // it plays over the same line
};
void FcSetMode(const FcMode& mode);

// Of the files that the servers know, those that haven't come yet. It looks at some of them, from `next` on, which it
// moves forward. False at the end.
bool FcListMissing(u32& next, std::vector<u32>& fileIds);

// Files that can only be prepared in an event context: one step, in the context that called FcInit. True when a file
// was finished.
bool FcArchiveStep();
