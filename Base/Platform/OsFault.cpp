#include "Base/Platform/OsFault.h"
#include "Host/HostMemory.h"

s32 OsSkipStrayBreakpoint(HostFault& fault) {
    if (fault.code != HostFaultBreakpoint)
        return 1;
    // Followed by a return or by another breakpoint it is a function of its own, or the filling between functions that
    // nobody may reach.
    constexpr u8 breakpoint = 0xCC, ret = 0xC3;
    u8 code[2] = {};
    const bool isRead = HostMemoryRead(code, reinterpret_cast<const void*>(fault.context.ip), sizeof code);
    if (isRead && code[0] == breakpoint && (code[1] == ret || code[1] == breakpoint))
        return 1;
    ++fault.context.ip;
    return -1;
}

// Each thread takes its faults on a stack of their own, and the guard below the other one stays.
bool OsResetStackOverflow(u32 code) {
    return code == HostFaultStack;
}
