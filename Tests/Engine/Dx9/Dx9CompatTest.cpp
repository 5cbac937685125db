#include "Engine/Dx9/Dx9Enum.h"

#include <gtest/gtest.h>

namespace {

constexpr u64 Version(u64 a, u64 b, u64 c, u64 d) { return a << 48 | b << 32 | c << 16 | d; }
constexpr u16 SYSTEM_4_10 = 0x0A04, SYSTEM_6_0 = 0x0006;

}  // namespace

TEST(Dx9Compat, KnowsChipsAndDrivers) {
    constexpr u32 clip = DX9_COMPAT_CLIP_BY_PROJECTION;
    constexpr u64 newDriver = Version(10, 0, 0, 1);
    constexpr u32 usual = 3;                      // quality of unknown chips, which the caller gives
    struct {
        u32 vendor, device;
        u64 driver;
        u16 system;
        u32 compat, qualityA, qualityB;
        const char16_t* family;
    } cases[] = {
        {0x10DE, 0x0092, newDriver, SYSTEM_6_0, clip | DX9_COMPAT_NO_RESET, 2, 2, u"nvidia"},
        // An id in two classes belongs to the first.
        {0x10DE, 0x0324, newDriver, SYSTEM_6_0, clip | DX9_COMPAT_NO_RESET, 0, 1, u"nvidia"},
        {0x1002, 0x4337, Version(6, 14, 10, 6100), SYSTEM_6_0,
         clip | DX9_COMPAT_SOFTWARE_VERTICES | DX9_COMPAT_OLD_DRIVER, usual, usual, u"ati"},
        {0x10DE, 0x0300, Version(4, 14, 10, 5672), 0,
         clip | DX9_COMPAT_NO_HAZE | DX9_COMPAT_NO_ANTIALIAS | DX9_COMPAT_DEPTH_16 | DX9_COMPAT_TARGET_DEPTH |
             DX9_COMPAT_OLD_DRIVER,
         1, 1, u"nvidia"},
        {0x10DE, 0x0300, Version(4, 14, 10, 5673), 0,
         clip | DX9_COMPAT_DEPTH_16 | DX9_COMPAT_TARGET_DEPTH | DX9_COMPAT_OLD_DRIVER, 1, 1, u"nvidia"},
        // The second vendor of a family has one chip of its own.
        {0x12D2, 0x0018, newDriver, 0, clip, 0, 0, u"nvidia"},
        {0x12D2, 0x0300, newDriver, 0, clip, usual, usual, u"nvidia"},
        {0x1234, 0x5678, newDriver, SYSTEM_4_10, clip | DX9_COMPAT_NO_VERTEX_SHADERS | DX9_COMPAT_NO_PIXEL_SHADERS,
         usual, usual, u""},
        {0x1234, 0x5678, newDriver, SYSTEM_6_0, clip, usual, usual, u""},
    };
    for (const auto& c : cases) {
        D3DADAPTER_IDENTIFIER9 identifier{};
        identifier.VendorId = c.vendor;
        identifier.DeviceId = c.device;
        identifier.DriverVersion = c.driver;
        Dx9Adapter adapter{.qualityA = usual, .qualityB = usual};
        Dx9CompatInit(adapter, identifier, c.system);
        SCOPED_TRACE(testing::Message() << std::hex << c.vendor << ' ' << c.device << ' ' << c.driver);
        EXPECT_EQ(adapter.compat, c.compat);
        EXPECT_EQ(adapter.qualityA, c.qualityA);
        EXPECT_EQ(adapter.qualityB, c.qualityB);
        EXPECT_EQ(std::u16string(adapter.family), c.family);
    }
}
