#include "Base/Platform/OsFault.h"
#include "Host/HostMemory.h"

s32 OsSkipStrayBreakpoint(HostFault& fault) {
    constexpr s32 reportFault = 1, continueExecution = -1;
    if (fault.code != HostFaultBreakpoint)
        return reportFault;
    // Report a breakpoint before a return, which is a debug-break function that was called on purpose. Also report two
    // breakpoints in a row, which are padding: the code has run past the end of a function. Skip all others.
    constexpr u8 breakpoint = 0xCC, ret = 0xC3;
    u8 code[2] = {};
    const bool isRead = HostMemoryCopy(code, reinterpret_cast<const void*>(fault.context.ip), sizeof code);
    if (isRead && code[0] == breakpoint && (code[1] == ret || code[1] == breakpoint))
        return reportFault;
    ++fault.context.ip;
    return continueExecution;
}

// Nothing has to be reset: threads handle their faults on a separate stack, so the guard page below their normal stack
// stays in place.
bool OsResetStackOverflow(u32 code) {
    return code == HostFaultStack;
}
