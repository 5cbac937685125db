#pragma once
#include "Base/rtl/Types.h"

// Threads, events and waiting for them.

// An event, a thread or a process. A manual-reset event stays signalled until it is reset. An auto-reset event releases
// exactly one waiter. Threads and processes are signalled when they have ended.
struct HostWaitable;
constexpr u32 HostForever = 0xFFFFFFFF, HostTimedOut = 0xFFFFFFFE, HostWaitFailed = 0xFFFFFFFD;
HostWaitable* HostEventCreate(bool manualReset, bool set);
void HostEventSet(HostWaitable* event);
void HostEventReset(HostWaitable* event);
// Waits until one of the objects is signalled, and returns its index. If several are signalled, returns the lowest
// index. If the object with this index is an auto-reset event, resets it; the others stay as they are. Never times out
// before `ms` milliseconds have passed. If `ms` is 0, returns immediately.
u32  HostWait(HostWaitable* const* objects, u32 count, u32 ms);
void HostWaitableClose(HostWaitable* object);         // a running thread or process continues

using HostThreadProc = u32 (*)(void* argument);
// The thread is suspended until HostThreadStart. Debuggers show the first 15 bytes of its name.
HostWaitable* HostThreadCreate(HostThreadProc proc, void* argument, const char16_t* name);
void HostThreadStart(HostWaitable* thread);
bool HostThreadExitCode(HostWaitable* thread, u32& code);         // false while it runs
[[noreturn]] void HostThreadExit(u32 code);
u32  HostThreadId();
bool HostThreadIsMain();                              // whether this is the main thread
void HostSleep(u32 ms);                               // 0: lets other threads run

// An event that is signalled when the user or the system asks the program to exit (Ctrl+C, logging out). The first call
// installs the signal handlers. A second Ctrl+C ends the process immediately.
HostWaitable* HostInterrupt();
