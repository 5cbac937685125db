#pragma once
#include "Host/HostThread.h"

#include <span>

// Faults, stacks and dumps.
//
// Fault codes: 0xC0000005 access violation, 0xC00000FD stack overflow, 0xC0000006 bus error, 0xC000001D illegal
// instruction, 0xC0000094 integer and 0xC000008E float division by zero, 0x80000003 breakpoint, 0x40000015 abort (also
// an uncaught exception and a damaged heap).
enum : u32 {
    HostFaultAccess = 0xC0000005, HostFaultStack = 0xC00000FD, HostFaultBus = 0xC0000006, HostFaultCode = 0xC000001D,
    HostFaultInteger = 0xC0000094, HostFaultFloat = 0xC000008E, HostFaultBreakpoint = 0x80000003,
    HostFaultAbort = 0x40000015,
};

struct HostContext { u64 ax, bx, cx, dx, si, di, ip, sp, bp, r[8]; u32 flags; u16 cs, ss, ds, es, fs, gs; };
struct HostFault { u32 code; u64 address; bool write; HostContext context; };

// Runs on the faulting thread, on a stack of its own, innermost guard first. Another fault in it, or 30 s without an
// answer, end the process with code 1. Answers: -1 go on with the context as it now is, 0 not mine, 1 leave: the
// guarded call ends without destructors, or the process by the signal's default action.
using HostFaultFilter = s32 (*)(HostFault& fault);
void HostFaultSetFilter(HostFaultFilter filter);      // the process's last filter
bool HostGuardedCall(void (*body)(void*), void* argument, HostFaultFilter filter);    // false: a fault ended the body
void HostContextCapture(HostContext& out);            // of the caller

// Between the two calls only copy, into memory taken before: the stopped thread may hold any lock.
bool HostThreadSuspend(HostWaitable* thread, HostContext& out);   // false without an answer within half a second
void HostThreadResume(HostWaitable* thread);

struct HostFrame { u64 ip, frame, back; u64 arguments[4]; };
u32  HostStackWalk(const HostContext& from, HostFrame* out, u32 room);       // only system calls; innermost frame first

// Overwrites every copy of the secrets in what a dump from here would hold. They are asked for while the other threads
// stand still, so that none comes in meanwhile, and their bits come turned round: they must not find themselves. Only
// system calls.
struct HostSecret { u32 size; u8 turned[508]; };
using HostSecrets = std::span<const HostSecret> (*)();
void HostDumpWipe(const HostContext& from, HostSecrets secrets);
// An ELF core that gdb reads, with the stacks of all threads; readable by its owner only. Only system calls.
bool HostDumpWrite(const char16_t* path, const HostFault* faultOrNull, HostSecrets secretsOrNull = nullptr);
bool HostReportAppend(const char16_t* path, const void* data, size_t size);   // to a text file; only system calls too
u32  HostThreadGetId(HostWaitable* thread);           // as debuggers and the dump name it; 0 when it has ended
