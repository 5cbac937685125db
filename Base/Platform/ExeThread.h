#pragma once
#include "Host/HostThread.h"

#include <span>

// Named threads. At exit, the program waits for each of them and reports those that don't end.

struct ExeThreadRecord;
using ExeThreadProc = u32 (*)(ExeThreadRecord& thread);

// Valid until the thread's procedure has returned.
struct ExeThreadRecord {
    ExeThreadProc proc;
    HostWaitable* handle;
    void* parameter;
    char16_t name[16];      // longer names are truncated
};

// The caller waits for the handle and closes it (HostWaitableClose). Closing it doesn't end the thread.
HostWaitable* ExeThreadCreate(ExeThreadProc proc, void* parameter, const char16_t* name);

constexpr u32 ExeWatchdogKeyChord = 1;      // holding D, L, Alt, Shift and Ctrl writes a thread report
// Changes the bits of the watchdog's mode. Adding a bit starts the watchdog's thread.
void ExeWatchdogStart(u32 modesToAdd, u32 modesToRemove);

// The last step of the program's exit: stops the watchdog, and waits up to `watchdogTimeoutMs` until it has ended. Then
// waits up to 10 s for the named threads, and reports those that are still running.
void ExeThreadShutdown(u32 watchdogTimeoutMs);

// Passes all named threads to the callback, for deadlock reports. Until the callback returns, no named thread can start
// or end.
void ExeThreadEnum(void (*visit)(std::span<ExeThreadRecord* const> threads));
