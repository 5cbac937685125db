#pragma once
#include "Base/Archive/FcDep.h"
#include "Base/Archive/FcRequest.h"

#include <mutex>
#include <vector>

// The internal interface between the modules of the file cache. One lock protects them all. Callers hold it unless a
// comment says otherwise. Work that takes long is done without it.
inline constinit std::mutex FcLock;

constexpr u32 FcListFile = 0x1001, FcUpdateFile = 0x1006;

// Requests, as seen by the servers and the store

struct FcVersions { u32 build, list, third; };
struct FcDelivery {
    u32 versionId, checksum, size, storedSize;
    std::vector<u8> data;
};
void FcSetServer(const FcVersions* versions);       // a server was chosen, or with null, the connection to it was lost
bool FcDeliver(FcDelivery&& file);                  // returns false if the file wasn't requested
void FcOnServerFlush(u32 versionId);
void FcOnNotSent();                                 // the connection ends before the next requested file has begun
void FcOnStored(u32 versionId);
void FcReportCorrupt(u32 versionId);
void FcOnRoom();                                    // the store can accept more files again

// The servers

void FcSrvInit(bool fullNames);                     // call without the lock
void FcSrvShutdown();                               // call without the lock; returns when all connections are closed
FcState FcSrvGetState();                            // never FcState::Done
struct FcWanted { u32 versionId, baseId; };
void FcSrvSendRequest(std::span<const FcWanted> files);
void FcSrvSendFlush();
void FcSrvSetBusy(bool isBusy);                     // whether files are still expected
void FcSrvDropCurrent();
u32  FcSrvGetTransfer(FcProgress& out);             // returns the version id of the current transfer, or 0
void FcSrvSetInteractive(bool on);

// The store

void FcArchiveInit(HArchive archive);               // call without the lock; files are prepared on this context
void FcArchiveShutdown();                           // call without the lock
enum class FcHeld { No, Arrived, Complete };
// Returns whether the archive has a file. `baseId` receives the id of an older version that a patch can be applied to,
// or 0. Arrived: the store still has to process it.
FcHeld FcArchiveCheck(const FcVersion& file, u32 priority, u32* baseId);
void FcArchiveDeliver(const FcVersion& file, u32 baseId, u32 priority, FcDelivery&& delivery);
void FcArchiveSetPriority(u32 versionId, u32 priority);
bool FcArchiveHas(const FcVersion& file);           // including files that have arrived but aren't prepared yet
bool FcArchiveIsOutdated(u32 fileId);
bool FcArchiveIsFull();                             // the disk or the preparation of files can't keep up
void FcArchiveSetMode(const FcMode& mode);
// Call both without the lock.
void FcArchiveSweep();                              // deletes files of which the dependency list has a newer version
FcDepError FcArchiveReadList(u32 versionId);        // fills the dependency table; an invalid list is deleted
