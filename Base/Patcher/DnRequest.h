#pragma once
#include "Base/Patcher/DnTrack.h"

// Content files that the game needs while it runs. What the archive lacks is fetched in the background; a caller tries
// to open the file again, or has itself called when everything is there. In the game's event context only.

enum DnRequestFlags : u32 {
    DN_KEEP = 0x1,                          // survives DnSetSuspended
    DN_LAST = 0x2,                          // with this, all that the tracked progress is to count has been requested
    DN_ONLY_NAMED = 0x4,                    // without the files that these depend on
    DN_LOW = 0x8,                           // only with one of the two that keep it
    DN_HIGH = 0x10,
    DN_EVERYTHING = 0x20,                   // all that the servers know
    DN_KEEP_FOR_MAP = 0x10000,
};
void DnRequestFiles(u32 count, const u32* fileIds, u32 flags);

enum class DnMode : u32 { Start, Pregame, Creation, Loading, World };
void DnSetMode(DnMode mode);             // how much the downloads may disturb; after the start they go out once a frame
void DnUpdate();                         // once for each frame
void DnFlushBatch();

void DnCancelPending();
void DnSetSuspended(bool on);               // while a film plays: the kept requests wait and are made again afterwards
void DnRequestManifest1();
void DnRequestManifests1And2();
void DnClearRequests();                     // the downloads are over

// Called when everything that was requested or is missed is there, which may be at once; each function is called once
// however often it was given. isIdle: only when nothing is left to do for the file cache.
using DnLoadedProc = void (*)();
void DnWhenLoaded(DnLoadedProc function, bool isIdle);
void DnForgetWhenLoaded(DnLoadedProc function);
bool DnIsActive();                          // something was requested since everything was there

// While the player looks at a progress bar. These calls also make the ones that DnWhenLoaded promised.
void DnTrackStart(bool isOpen, bool forbidLow);     // isOpen: until a request with DN_LAST
void DnTrackStop();
u64  DnPoll();                              // bytes since the start of the tracking
DnLoad DnPollEx();
