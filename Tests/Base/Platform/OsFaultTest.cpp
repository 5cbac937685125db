/*
 * Passes made-up faults to OsSkipStrayBreakpoint and checks its result and the address at which
 * execution would continue.
 */
#include "Base/Platform/OsFault.h"

#include <gtest/gtest.h>

TEST(OsFault, SkipsOnlyStrayBreakpoints) {
    struct { u8 code[2]; u32 fault; s32 result; } cases[] = {
        {{0xCC, 0x90}, HostFaultBreakpoint, -1},
        {{0xCC, 0xC3}, HostFaultBreakpoint, 1},
        {{0xCC, 0xCC}, HostFaultBreakpoint, 1},
        {{0xCC, 0x90}, HostFaultAccess, 1},
    };
    for (const auto& c : cases) {
        HostFault fault = {};
        fault.code = c.fault;
        fault.context.ip = u64(c.code);
        EXPECT_EQ(OsSkipStrayBreakpoint(fault), c.result);
        // A skipped breakpoint moves the address by 1, the length of 0xCC; otherwise it stays.
        EXPECT_EQ(fault.context.ip, u64(c.code) + (c.result < 0));
    }
    HostFault unmappedAddress = {};
    unmappedAddress.code = HostFaultBreakpoint;
    EXPECT_EQ(OsSkipStrayBreakpoint(unmappedAddress), -1);
}
