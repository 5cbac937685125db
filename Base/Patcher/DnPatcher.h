#pragma once
#include "Base/rtl/File.h"

#include <string>

// The start of the program until the game takes over: makes sure that only one copy runs, opens its archive, and
// downloads the newest program and content through the file cache (Base/Archive/FcRequest.h). DnSplash shows the
// progress in a window of DnDialog. While the game runs, DnRequest downloads further files, and DnTrack calculates
// their progress.

// Returns false if the program is running already. Its window then comes to the front, or an error is shown if it has
// none. No other copy can start until this one has exited or uninstalled the game.
bool DnCheckSingleInstance();

// Call these on the main thread, before the first event context is created and after the last one has been destroyed.
// DnStartup returns false if the program has to exit.
bool DnStartup();
void DnShutdown();

// Brings program and content up to date and shows the progress in a window. Runs on the first event context. Returns
// false if the program has to exit: a newer one was started, this one was installed, or an error was shown. The window
// stays until the game has opened its own.
struct DnRunOptions {
    bool installs = false;                  // this program isn't installed yet
    bool onlyDownloads = false;             // download all files that the servers have, then exit
    bool repairs = false;                   // copy files from the installation discs first
    bool fullNames = false;
    u32  neededFile = 0;                    // the game can't start without this file
};
bool DnRun(const DnRunOptions& options);
void DnSplashClose();

void DnEnable(bool on);                     // DnRun does nothing unless this is on
bool DnIsEnabled();                         // returns true if files can be downloaded, because the file cache runs

// The archive of this run, open until DnShutdown. If it has to be repaired first, a window shows the progress.
std::u16string DnFindArchive();             // returns its path, next to the program
bool DnArchiveOpen(const char16_t* path);
const std::u16string& DnGetArchivePath();   // the path that it was opened with
void DnArchiveRemoveAtEnd(bool on);         // whether DnShutdown deletes it
HArchive DnGetArchive();
void DnArchiveSetAutoFlush(bool on);

// Fills the archive from the discs that the program was installed from. Also returns true if there were no discs.
bool DnCdromInstall();
