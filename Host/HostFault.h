#pragma once
#include "Host/HostThread.h"

#include <span>

// Faults, stacks and dumps.
//
// Fault codes: 0xC0000005 access violation, 0xC00000FD stack overflow, 0xC0000006 bus error, 0xC000001D illegal
// instruction, 0xC0000094 integer and 0xC000008E float division by zero, 0x80000003 breakpoint, 0x40000015 abort (also
// an uncaught exception and a corrupt heap).
enum : u32 {
    HostFaultAccess = 0xC0000005, HostFaultStack = 0xC00000FD, HostFaultBus = 0xC0000006, HostFaultCode = 0xC000001D,
    HostFaultInteger = 0xC0000094, HostFaultFloat = 0xC000008E, HostFaultBreakpoint = 0x80000003,
    HostFaultAbort = 0x40000015,
};

struct HostContext { u64 ax, bx, cx, dx, si, di, ip, sp, bp, r[8]; u32 flags; u16 cs, ss, ds, es, fs, gs; };
struct HostFault { u32 code; u64 address; bool write; HostContext context; };

// Called after a fault, on the faulting thread but on a separate stack. The filter of the innermost HostGuardedCall is
// called first. If a filter causes another fault or takes 30 s, the process ends with code 1.
// Returns -1 to continue with the (modified) context, 0 to pass the fault on to the next filter, or 1 to leave the
// guarded call without running destructors. If no filter returns -1 or leaves a call, the signal's default action ends
// the process.
using HostFaultFilter = s32 (*)(HostFault& fault);
void HostFaultSetFilter(HostFaultFilter filter);      // called after all guards
bool HostGuardedCall(void (*body)(void*), void* argument, HostFaultFilter filter);    // false: a fault ended it
void HostContextCapture(HostContext& out);            // of the caller

// Between these two calls, only copy data into memory that already exists: the suspended thread may hold any lock.
bool HostThreadSuspend(HostWaitable* thread, HostContext& out);   // false if it doesn't respond within half a second
void HostThreadResume(HostWaitable* thread);

struct HostFrame { u64 ip, frame, back; u64 arguments[4]; };      // `back`: the return address
u32  HostStackWalk(const HostContext& from, HostFrame* out, u32 capacity);   // only system calls; innermost first

// Overwrites all copies of the secrets in the memory that a dump of `from` would contain. The callback is called while
// the other threads are suspended, so that no new copies appear. It returns the secrets with inverted bits, so that the
// search doesn't find its own input. Uses only system calls.
struct HostSecret { u32 size; u8 turned[508]; };
using HostSecrets = std::span<const HostSecret> (*)();
void HostDumpWipe(const HostContext& from, HostSecrets secrets);
// Writes an ELF core file for gdb, with the stacks of all threads. Only its owner can read it. Uses only system calls.
bool HostDumpWrite(const char16_t* path, const HostFault* faultOrNull, HostSecrets secretsOrNull = nullptr);
bool HostReportAppend(const char16_t* path, const void* data, size_t size);   // to a text file; only system calls
u32  HostThreadGetId(HostWaitable* thread);           // as shown by debuggers and in the dump; 0 if it has ended
