#pragma once
#include "Base/Archive/FcDep.h"
#include "Base/Archive/FcRequest.h"

#include <mutex>
#include <vector>

// What the parts of the file cache ask of each other. One lock guards them all: whoever calls here holds it, unless it
// says otherwise. What takes time is done outside of it.
inline constinit std::mutex FcLock;

constexpr u32 FcListFile = 0x1001, FcUpdateFile = 0x1006;

// The requests, as the servers and the store see them

struct FcVersions { u32 build, list, third; };
struct FcDelivery {
    u32 versionId, checksum, size, storedSize;
    std::vector<u8> data;
};
void FcSetServer(const FcVersions* versions);       // a server was chosen; null: it is lost
bool FcDeliver(FcDelivery&& file);                  // false: nobody asked for it
void FcOnServerFlush(u32 versionId);
void FcOnNotSent();                                 // the connection ends, and the next file that is owed hasn't begun
void FcOnStored(u32 versionId);
void FcReportCorrupt(u32 versionId);
void FcOnRoom();                                    // the store can take more again

// The servers

void FcSrvInit(bool fullNames);                     // without the lock
void FcSrvShutdown();                               // without the lock; returns when every connection is gone
FcState FcSrvGetState();                            // never Done
struct FcWanted { u32 versionId, baseId; };
void FcSrvSendRequest(std::span<const FcWanted> files);
void FcSrvSendFlush();
void FcSrvSetBusy(bool isBusy);                     // files are owed
void FcSrvDropCurrent();
u32  FcSrvGetTransfer(FcProgress& out);             // the version; 0: none
void FcSrvSetInteractive(bool on);

// The store

void FcArchiveInit(HArchive archive);               // without the lock, on the event context that is to prepare files
void FcArchiveShutdown();                           // without the lock
enum class FcHeld { No, Arrived, Complete };
// baseId: an older version that the archive keeps, for which a patch will do; or 0. Arrived: the store will finish it.
FcHeld FcArchiveCheck(const FcVersion& file, u32 priority, u32* baseId);
void FcArchiveDeliver(const FcVersion& file, u32 baseId, u32 priority, FcDelivery&& delivery);
void FcArchiveSetPriority(u32 versionId, u32 priority);
bool FcArchiveHas(const FcVersion& file);           // also as it came
bool FcArchiveIsOutdated(u32 fileId);
bool FcArchiveIsFull();                             // the disk, or what prepares the files, can't keep up
void FcArchiveSetMode(const FcMode& mode);
// Both without the lock.
void FcArchiveSweep();                              // withdraws what the dependency list has a newer version of
FcDepError FcArchiveReadList(u32 versionId);        // into the dependency table; a list with an error is deleted
