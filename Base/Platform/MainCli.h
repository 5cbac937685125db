#pragma once
#include "Base/rtl/Types.h"

// The client's start and end. Base/Platform is the layer under everything that runs: the workers and timers (ExeIo,
// ExeThread, ExeTimer), files and sockets whose ends are told as events (W9xFile, W9xSocket), the machine in the
// program's words (Os...), options and preferences (Param, Pr), installing (In...) and crash reports (Ed...).

// What the command line and the preferences say about this run. It goes to the user interface with the first event.
struct MainCliStartRecord {
    u32 flags;
    u32 soundEax;
    u32 soundOptimizeStereo;
    char16_t email[256];
    u32 modifiersHeld;          // Alt, Ctrl and Shift together, when the record was filled
    u32 postProcess;
    u32 soundGlobalFocus;
    u32 soundHardware3d;
    char16_t password[256];     // wiped once the user interface has its copy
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
void MainCliShutdown();         // on the main thread after the quit
void MainCliFillStartRecord(MainCliStartRecord& out);
void MainCliSetActive(u32 active);      // sound and frame rate of a program in the foreground or behind others

// Whether the program goes on: it may instead have started the installed one, removed it, or asked the user.
bool MainInstCheckLocation(const char16_t* arguments);
bool MainInstIsInstalledCopy();
