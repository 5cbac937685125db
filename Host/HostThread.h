#pragma once
#include "Base/rtl/Types.h"

// Threads, events and waiting for them.

struct HostWaitable;                                  // an event, a thread or a process
constexpr u32 HostForever = 0xFFFFFFFF, HostTimedOut = 0xFFFFFFFE, HostWaitFailed = 0xFFFFFFFD;
HostWaitable* HostEventCreate(bool manualReset, bool set);
void HostEventSet(HostWaitable* event);
void HostEventReset(HostWaitable* event);
u32  HostWait(HostWaitable* const* objects, u32 count, u32 ms);   // index of the first signalled object
void HostWaitableClose(HostWaitable* object);         // a running thread or process goes on

using HostThreadProc = u32 (*)(void* argument);
HostWaitable* HostThreadCreate(HostThreadProc proc, void* argument, const char16_t* name);   // parked
void HostThreadStart(HostWaitable* thread);
bool HostThreadExitCode(HostWaitable* thread, u32& code);         // false while it runs
[[noreturn]] void HostThreadExit(u32 code);
u32  HostThreadId();
void HostSleep(u32 ms);                               // 0 gives up the rest of the slice
