#pragma once
#include "Base/Patcher/DnTrack.h"

// Content files that the game needs while it runs. Missing files are downloaded in the background. Callers either try
// to open the file again later, or register a callback for when everything has arrived. To be used in the game's event
// context only.

enum DnRequestFlags : u32 {
    DN_KEEP = 0x1,                          // interrupt the request while DnSetSuspended is on
    DN_LAST = 0x2,                          // no more requests follow for the progress that is being tracked
    DN_ONLY_NAMED = 0x4,                    // without the files that these depend on
    DN_LOW = 0x8,                           // lowest priority; needs DN_KEEP or DN_KEEP_FOR_MAP
    DN_HIGH = 0x10,                         // the player is waiting for the files
    DN_EVERYTHING = 0x20,                   // all files that the servers have
    DN_KEEP_FOR_MAP = 0x10000,              // like DN_KEEP, but cancelled when the next map requests its files
};
void DnRequestFiles(u32 count, const u32* fileIds, u32 flags);

enum class DnMode : u32 { Start, Pregame, Creation, Loading, World };
void DnSetMode(DnMode mode);                // controls how much downloads may slow the game down
void DnUpdate();                            // call it once a frame
void DnFlushBatch();                        // sends the requests of this frame immediately

void DnCancelPending();                     // cancels all requests with DN_KEEP or DN_KEEP_FOR_MAP
void DnSetSuspended(bool on);               // on while a film plays
void DnRequestManifest1();
void DnRequestManifests1And2();
void DnClearRequests();                     // call it when the downloads are over

// Calls the function when all requested and missing files have arrived, which may be immediately. A function that is
// registered several times is called once. With `isIdle`, it also waits until the file cache has nothing left to do.
using DnLoadedProc = void (*)();
void DnWhenLoaded(DnLoadedProc function, bool isIdle);
void DnForgetWhenLoaded(DnLoadedProc function);
bool DnIsActive();                          // returns true if files were requested since everything was last complete

// For use while a progress bar is shown. These calls also run the callbacks of DnWhenLoaded.
void DnTrackStart(bool moreWillFollow, bool forbidLow);     // `moreWillFollow`: until a request with DN_LAST
void DnTrackStop();
u64  DnPoll();                              // returns the bytes received since DnTrackStart
DnLoad DnPollEx();
