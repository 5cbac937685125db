#include "Host/HostSystem.h"

#include <cstring>
#include <thread>

#include <unistd.h>

TEST(HostSystem, TellsWhatTheSystemTells) {
    EXPECT_EQ(HostSystemGet().major, 6u);
    EXPECT_EQ(HostCpuCount(), std::thread::hardware_concurrency());
    char name[256], expected[256] = {};
    gethostname(expected, sizeof expected);
    ASSERT_TRUE(HostComputerName(name, sizeof name));
    EXPECT_STREQ(name, expected);
    u32 r[4];
    ASSERT_TRUE(HostCpuId(0, r));
    EXPECT_FALSE(HostCpuId(r[0] + 1, r));
    const u64 cycles = HostCpuCycles();
    EXPECT_GT(HostCpuCycles(), cycles);
    u8 a[32] = {}, b[32] = {};
    HostRandomBytes(a, sizeof a);
    HostRandomBytes(b, sizeof b);
    EXPECT_NE(std::memcmp(a, b, sizeof a), 0);
}
