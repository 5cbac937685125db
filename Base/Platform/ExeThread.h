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
// Changes the bits of the watchdog's mode. Setting a bit starts the watchdog's thread.
void ExeWatchdogStart(u32 set, u32 clear);

// The last step of the program's exit: stops the watchdog, and waits for it up to `watchdogTimeoutMs`. Then waits up to
// 10 s for the named threads, and reports those that still run.
void ExeThreadShutdown(u32 watchdogTimeoutMs);

// For deadlock reports. The lock is held while the callback runs.
void ExeThreadEnum(void (*visit)(std::span<ExeThreadRecord* const> threads));
