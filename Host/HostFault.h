#pragma once
#include "Host/HostThread.h"

// Faults, stacks and dumps.

struct HostContext { u64 ax, bx, cx, dx, si, di, ip, sp, bp, r[8]; u32 flags; u16 cs, ss, ds, es, fs, gs; };
struct HostFault { u32 code; u64 address; bool write; HostContext context; };
using HostFaultFilter = s32 (*)(HostFault& fault);    // -1 go on with the context as it now is, 0 not mine, 1 leave
void HostFaultSetFilter(HostFaultFilter filter);      // the process's last filter
bool HostGuardedCall(void (*body)(void*), void* argument, HostFaultFilter filter);    // false: a fault ended the body
void HostContextCapture(HostContext& out);
bool HostThreadSuspend(HostWaitable* thread, HostContext& out);   // false without an answer within 100 ms
void HostThreadResume(HostWaitable* thread);
struct HostFrame { u64 ip, frame, back; u64 arguments[4]; };
u32  HostStackWalk(const HostContext& from, HostFrame* out, u32 room);
bool HostDumpWrite(const char16_t* path, const HostFault* faultOrNull);
