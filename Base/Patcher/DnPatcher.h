#pragma once
#include "Base/rtl/File.h"

#include <string>

// The program's start until the game takes over: one running copy, its archive, and the newest program and content.
// Files come through the file cache (Base/Archive/FcRequest.h). DnSplash shows how far that is, DnDialog draws it, and
// DnRequest and DnTrack do the same for what is fetched while the game runs.

bool DnStartup();                        // on the main thread, before any event context; false: there is nothing to run
void DnShutdown();                       // on the main thread, when no event context is left

// On the first event context: brings program and content up to date while a window tells how far that is. False: the
// program ends, because a newer one has been started, it was installed, or something failed and the player knows.
// The window stays until the game has its own.
struct DnRunOptions {
    bool installs = false;                  // this program is not installed yet
    bool onlyDownloads = false;             // all files that the servers know, then the end
    bool repairs = false;                   // takes what the installation discs have first
    bool fullNames = false;
    u32  neededFile = 0;                    // without it the game can't begin
};
bool DnRun(const DnRunOptions& options);
void DnSplashClose();

void DnEnable(bool on);
bool DnIsEnabled();                         // downloads are possible: the file cache runs

// The archive of the run, until DnShutdown. A file that must be repaired first has a window that tells how far that is.
std::u16string DnFindArchive();             // where it lies: beside the program
bool DnArchiveOpen(const char16_t* path);
const std::u16string& DnGetArchivePath();   // as it was opened
void DnArchiveRemoveAtEnd(bool on);
HArchive DnGetArchive();
void DnArchiveSetAutoFlush(bool on);

// Fills the archive from the set of discs that the program was installed from. True also when there is none.
bool DnCdromInstall();
