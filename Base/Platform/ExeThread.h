#pragma once
#include "Host/HostThread.h"

#include <span>

// Named threads. The program's exit waits for each of them and reports those that do not end.

struct ExeThreadRecord;
using ExeThreadProc = u32 (*)(ExeThreadRecord& thread);

// Lives until the thread's procedure has returned.
struct ExeThreadRecord {
    ExeThreadProc proc;
    HostWaitable* handle;
    void* parameter;
    char16_t name[16];      // a longer name is cut
};

// The handle is the caller's to wait for and to close (HostWaitableClose); closing it does not end the thread.
HostWaitable* ExeThreadCreate(ExeThreadProc proc, void* parameter, const char16_t* name);

constexpr u32 ExeWatchdogKeyChord = 1;      // D, L, Alt, Shift and Ctrl held together write a thread report
void ExeWatchdogStart(u32 set, u32 clear);  // mode bits; setting none never starts the thread

// The last steps of the program's exit: ends the watchdog, then gives the named threads 10 s.
void ExeThreadShutdown(u32 timeoutMs);

// What the report of a deadlock reads. The lock is held for as long as the list is looked at.
void ExeThreadEnum(void (*visit)(std::span<ExeThreadRecord* const> threads));
