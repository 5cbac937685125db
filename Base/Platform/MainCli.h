#pragma once
#include "Base/rtl/Types.h"

// The start and end of the client. Base/Platform is the layer below everything else: workers and timers (ExeIo,
// ExeThread, ExeTimer), files and sockets that report back with events (W9xFile, W9xSocket), the system's services
// (Os...), options and preferences (Param, Pr), installation (In...) and crash reports (Ed...).

// The command line and the preferences for this run. The first event passes the record to the user interface.
struct MainCliStartRecord {
    u32 flags;
    u32 soundEax;
    u32 soundOptimizeStereo;
    char16_t email[256];
    u32 modifiersHeld;          // bits for Alt, Ctrl and Shift, as of when the record was filled
    u32 postProcess;
    u32 soundGlobalFocus;
    u32 soundHardware3d;
    char16_t password[256];     // wiped once the user interface has copied it
    char16_t character[20];
    u32 reflections;
    u32 shadowQuality;
    u32 terrainQuality;
    u32 textureLod;
    u32 noLod;
    u32 volumeMusic;
    u32 volumeBackground;
    u32 volumeDialog;
    u32 volumeEffect;
    u32 volumeUi;
    u32 soundQuality;
};
static_assert(sizeof(MainCliStartRecord) == 1136);

void MainCliStart();            // on the main thread, which then sleeps in ExeRun
void MainCliShutdown();         // on the main thread, after ExeRun has returned
void MainCliFillStartRecord(MainCliStartRecord& out);
void MainCliSetActive(u32 active);      // for the sound and the frame rate, which differ in the background

// If another copy of the program is installed, asks the user whether to run, replace or uninstall it. Returns true if
// this copy should continue, or false if the installed copy was started or uninstalled, or if the user closed the
// dialog. `imageOption` starts the installed copy with the option "-image".
bool MainInstCheckLocation(bool imageOption);
bool MainInstIsInstalledCopy();
