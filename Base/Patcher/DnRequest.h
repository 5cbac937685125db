#pragma once
#include "Base/Patcher/DnTrack.h"

// Content files that the game needs while it runs. Missing files are downloaded in the background. Callers try again to
// open the file, or register a callback for when everything has arrived. To be used in the game's event context only.

enum DnRequestFlags : u32 {
    DN_KEEP = 0x1,                          // continue while DnSetSuspended is on
    DN_LAST = 0x2,                          // everything that the tracked progress should count has been requested
    DN_ONLY_NAMED = 0x4,                    // without the files that these depend on
    DN_LOW = 0x8,                           // needs DN_KEEP or DN_KEEP_FOR_MAP
    DN_HIGH = 0x10,
    DN_EVERYTHING = 0x20,                   // all files that the servers have
    DN_KEEP_FOR_MAP = 0x10000,
};
void DnRequestFiles(u32 count, const u32* fileIds, u32 flags);

enum class DnMode : u32 { Start, Pregame, Creation, Loading, World };
void DnSetMode(DnMode mode);             // how much downloads may slow the game down
void DnUpdate();                         // once a frame
void DnFlushBatch();

void DnCancelPending();
void DnSetSuspended(bool on);               // while a film plays; kept requests are sent again afterwards
void DnRequestManifest1();
void DnRequestManifests1And2();
void DnClearRequests();                     // the downloads are over

// Calls the function when all requested and missing files have arrived, which may be at once. A function that is
// registered several times is called once. With `isIdle`, it also waits until the file cache has nothing left to do.
using DnLoadedProc = void (*)();
void DnWhenLoaded(DnLoadedProc function, bool isIdle);
void DnForgetWhenLoaded(DnLoadedProc function);
bool DnIsActive();                          // whether files were requested since everything last was complete

// To be used while a progress bar is shown. These calls also run the callbacks of DnWhenLoaded.
void DnTrackStart(bool isOpen, bool forbidLow);     // `isOpen`: more requests follow, until one with DN_LAST
void DnTrackStop();
u64  DnPoll();                              // bytes since DnTrackStart
DnLoad DnPollEx();
