#pragma once
#include "Base/Archive/FcDep.h"
#include "Base/Archive/FcRequest.h"

#include <mutex>
#include <vector>

// The internal interface between the parts of the file cache: requests, servers and store. One lock protects them all.
// Callers hold it unless a comment says otherwise. Lengthy work is done without it.
inline constinit std::mutex FcLock;

constexpr u32 FcListFile = 0x1001, FcUpdateFile = 0x1006;

// Requests (FcRequest.cpp). FcServer and FcArchive call these functions.

struct FcVersions { u32 build, list, third; };
struct FcDelivery {
    u32 versionId, checksum, size, storedSize;
    std::vector<u8> data;
};
void FcSetServer(const FcVersions* versions);       // a server was selected; null: the connection to it was lost
bool FcDeliver(FcDelivery&& file);                  // returns false if the file wasn't requested
void FcOnServerFlush(u32 versionId);
void FcOnFileNotSent();                             // the connection ended before the next file was begun
void FcOnStored(u32 versionId);
void FcReportCorrupt(u32 versionId);
void FcOnStoreHasSpace();                           // the store accepts files again

// The servers (FcServer.cpp)

void FcSrvInit(bool fullNames);                     // call without the lock
void FcSrvShutdown();                               // call without the lock; returns when all connections are closed
FcState FcSrvGetState();                            // never returns FcState::Done
struct FcFileRequest { u32 versionId, baseId; };    // the server may send a patch of `baseId`, unless that is 0
void FcSrvSendRequest(std::span<const FcFileRequest> files);
void FcSrvSendFlush();
void FcSrvSetBusy(bool isBusy);                     // whether files are still expected
void FcSrvDropCurrent();
u32  FcSrvGetTransfer(FcProgress& out);             // returns the version id of the current transfer, or 0
void FcSrvSetInteractive(bool on);

// The store (FcArchive.cpp), which prepares received files and writes them into the archive

void FcArchiveInit(HArchive archive);               // call without the lock; files are prepared on this context
void FcArchiveShutdown();                           // call without the lock
enum class FcStoreState { Missing, Arrived, Complete };     // Arrived: the store still has to prepare the file
// Returns whether the archive has a file. If it doesn't, prepares the archive for the download: retires or deletes
// older versions of the file, and sets `baseId` to the id of one that a patch can be applied to, or 0. A file that was
// stored as received is queued for processing.
FcStoreState FcArchiveCheck(const FcVersion& file, u32 priority, u32* baseId);
void FcArchiveDeliver(const FcVersion& file, u32 baseId, u32 priority, FcDelivery&& delivery);
void FcArchiveSetPriority(u32 versionId, u32 priority);
bool FcArchiveHasFile(const FcVersion& file);       // includes files that have arrived but aren't prepared yet
bool FcArchiveIsOutdated(u32 fileId);               // the archive has an older version of the file
bool FcArchiveIsFull();                             // the disk or the preparation of files can't keep up
void FcArchiveSetMode(const FcMode& mode);
// Retires files whose version differs from the one in the dependency list: they can't be opened any more, but patches
// can be applied to them. Call this function without the lock.
void FcArchiveSweep();
// Loads the dependency list into the global table (FcDep.h), or deletes the list from the archive if it is invalid.
// Call this function without the lock.
FcDepError FcArchiveReadList(u32 versionId);
