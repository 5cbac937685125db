/*
 * Fills a system information record and checks it byte by byte, since the offsets of its fields
 * are part of the format. Values that depend on the computer are only compared with lower limits
 * or with what the host reports.
 */
#include "Base/Platform/OsSystemInfo.h"

#include "Host/Direct3D/Direct3D9.h"
#include "Host/HostSystem.h"

#include <cstring>
#include <gtest/gtest.h>

TEST(OsSystemInfo, RecordMatchesBinaryFormat) {
    OsSetSoundDeviceInfo("A sound device with a long name", "Its vendor", 5, 33, 2);
    SystemInfoRecord record;
    // Makes a field that OsGetSystemInfo doesn't write stand out, since it would keep all its bits
    // set.
    std::memset(&record, 0xFF, sizeof record);
    OsGetSystemInfo(record);
    const u8* bytes = reinterpret_cast<const u8*>(&record);
    // Numbers are stored with the low byte first.
    const auto readU16 = [&](u32 offset) { return u32(bytes[offset] | bytes[offset + 1] << 8); };
    EXPECT_EQ(readU16(0), 3u);
    EXPECT_EQ(readU16(2), 92u);
    EXPECT_EQ(bytes[4], HostCpuCount());
    EXPECT_EQ(readU16(6) & (SystemInfoCpuSse2 | SystemInfoCpuClock), u32(SystemInfoCpuSse2 | SystemInfoCpuClock));
    EXPECT_GT(readU16(8), 400u);
    EXPECT_EQ(bytes[24], 6);
    EXPECT_GT(readU16(26), 100u);
    EXPECT_EQ(readU16(46), 0x9020u);
    // The name has 24 bytes, from 48 to 72, so it is cut to 23 characters and a terminator.
    EXPECT_STREQ(reinterpret_cast<const char*>(bytes + 48), "A sound device with a l");
    EXPECT_STREQ(reinterpret_cast<const char*>(bytes + 72), "Its vendor");
    EXPECT_EQ(readU16(88), 5u << 4 | 2);
    EXPECT_EQ(readU16(90), 33u);

    // Without Direct3D there is no adapter to compare with.
    if (IDirect3D9* direct3d = Direct3DCreate9(D3D_SDK_VERSION)) {
        EXPECT_NE(record.adapterVendor, 0u);
        EXPECT_GE(record.videoMemoryMb, 256);           // the minimum of a software driver
        direct3d->Release();
    }
}
