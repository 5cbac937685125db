#pragma once
#include "Base/rtl/Types.h"

// Threads, events and waiting for them.

// An event, a thread or a process. A manual-reset event stays set until it is reset; an automatic one releases exactly
// one waiter. An ended thread or process stays signalled.
struct HostWaitable;
constexpr u32 HostForever = 0xFFFFFFFF, HostTimedOut = 0xFFFFFFFE, HostWaitFailed = 0xFFFFFFFD;
HostWaitable* HostEventCreate(bool manualReset, bool set);
void HostEventSet(HostWaitable* event);
void HostEventReset(HostWaitable* event);
// The index of the first signalled object; only that one is cleared when it is an automatic event. A time-out is never
// shorter than asked, and 0 tests without waiting.
u32  HostWait(HostWaitable* const* objects, u32 count, u32 ms);
void HostWaitableClose(HostWaitable* object);         // a running thread or process goes on

using HostThreadProc = u32 (*)(void* argument);
// Parked until HostThreadStart. The first 15 bytes of the name show in debuggers.
HostWaitable* HostThreadCreate(HostThreadProc proc, void* argument, const char16_t* name);
void HostThreadStart(HostWaitable* thread);
bool HostThreadExitCode(HostWaitable* thread, u32& code);         // false while it runs
[[noreturn]] void HostThreadExit(u32 code);
u32  HostThreadId();
bool HostThreadIsMain();                              // the one that the process began with
void HostSleep(u32 ms);                               // 0 gives up the rest of the slice

// Set when the user or the system asks the program to end (Ctrl+C, the end of the session). The first call takes these
// signals over; when one comes a second time, it ends the process at once.
HostWaitable* HostInterrupt();
