/*
 * Compares the reported machine information with what the standard library and the system say, or
 * with properties that must hold on any machine.
 */
#include "Host/HostSystem.h"

#include <gtest/gtest.h>

#include <cstring>
#include <thread>

#include <unistd.h>

TEST(HostSystem, ReportsMachineInformation) {
    EXPECT_EQ(HostSystemGet().major, 6u);
    EXPECT_EQ(HostCpuCount(), std::thread::hardware_concurrency());
    char name[256], expected[256] = {};
    gethostname(expected, sizeof expected);
    ASSERT_TRUE(HostComputerName(name, sizeof name));
    EXPECT_STREQ(name, expected);
    u32 registers[4];
    ASSERT_TRUE(HostCpuId(0, registers));
    // Leaf 0 returns the highest supported leaf in its first register, so the next one must be
    // refused.
    EXPECT_FALSE(HostCpuId(registers[0] + 1, registers));
    const u64 cycles = HostCpuCycles();
    EXPECT_GT(HostCpuCycles(), cycles);
    u8 first[32] = {}, second[32] = {};
    HostRandomBytes(first, sizeof first);
    HostRandomBytes(second, sizeof second);
    EXPECT_NE(std::memcmp(first, second, sizeof first), 0);
}
