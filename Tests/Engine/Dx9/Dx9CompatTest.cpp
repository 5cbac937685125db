/*
 * Feeds a table of display chips, driver versions and system versions to Dx9CompatInit and
 * compares the flags, quality levels and driver family that it leaves in the adapter. Each row
 * starts from a fresh adapter with the default qualities, so rows don't affect each other, and a
 * row that no quality class matches shows that the defaults survive.
 */
#include "Engine/Dx9/Dx9Enum.h"

#include <gtest/gtest.h>

namespace {

// Packs four 16-bit fields with the most significant one on top, so that versions compare as plain
// integers: Version(4, 14, 10, 5672) is 0x0004000E000A1628, one less than with 5673. A field above
// 0xFFFF would spill into its neighbour.
constexpr u64 Version(u64 a, u64 b, u64 c, u64 d) { return a << 48 | b << 32 | c << 16 | d; }
// The major version is in the low byte and the minor one in the high byte: 0x0A04 is 4.10.
constexpr u16 SYSTEM_4_10 = 0x0A04, SYSTEM_6_0 = 0x0006;

}  // namespace

TEST(Dx9Compat, SelectsWorkaroundsByChipAndDriver) {
    constexpr u32 always = DX9_COMPAT_CLIP_BY_PROJECTION;
    constexpr u64 newDriver = Version(10, 0, 0, 1);
    constexpr u32 defaultQuality = 3;             // kept for unknown chips
    struct {
        u32 vendor, device;
        u64 driver;
        u16 system;
        u32 compat, effectQuality, sceneQuality;
        const char16_t* family;
    } cases[] = {
        {0x10DE, 0x0092, newDriver, SYSTEM_6_0, always | DX9_COMPAT_NO_RESET, 2, 2, u"nvidia"},
        // This id is in two classes, and the first one applies.
        {0x10DE, 0x0324, newDriver, SYSTEM_6_0, always | DX9_COMPAT_NO_RESET, 0, 1, u"nvidia"},
        {0x1002, 0x4337, Version(6, 14, 10, 6100), SYSTEM_6_0,
         always | DX9_COMPAT_SOFTWARE_VERTICES | DX9_COMPAT_OLD_DRIVER, defaultQuality, defaultQuality, u"ati"},
        {0x10DE, 0x0300, Version(4, 14, 10, 5672), 0,
         always | DX9_COMPAT_NO_HAZE | DX9_COMPAT_NO_ANTIALIAS | DX9_COMPAT_DEPTH_16 | DX9_COMPAT_TARGET_DEPTH |
             DX9_COMPAT_OLD_DRIVER,
         1, 1, u"nvidia"},
        {0x10DE, 0x0300, Version(4, 14, 10, 5673), 0,
         always | DX9_COMPAT_DEPTH_16 | DX9_COMPAT_TARGET_DEPTH | DX9_COMPAT_OLD_DRIVER, 1, 1, u"nvidia"},
        // Only one class of chips has this vendor id. The second chip isn't in it, so it keeps the default quality.
        {0x12D2, 0x0018, newDriver, 0, always, 0, 0, u"nvidia"},
        {0x12D2, 0x0300, newDriver, 0, always, defaultQuality, defaultQuality, u"nvidia"},
        {0x1234, 0x5678, newDriver, SYSTEM_4_10, always | DX9_COMPAT_NO_VERTEX_SHADERS | DX9_COMPAT_NO_PIXEL_SHADERS,
         defaultQuality, defaultQuality, u""},
        {0x1234, 0x5678, newDriver, SYSTEM_6_0, always, defaultQuality, defaultQuality, u""},
    };
    for (const auto& c : cases) {
        D3DADAPTER_IDENTIFIER9 identifier{};
        identifier.VendorId = c.vendor;
        identifier.DeviceId = c.device;
        identifier.DriverVersion = c.driver;
        Dx9Adapter adapter{.effectQuality = defaultQuality, .sceneQuality = defaultQuality};
        Dx9CompatInit(adapter, identifier, c.system);
        SCOPED_TRACE(testing::Message() << std::hex << c.vendor << ' ' << c.device << ' ' << c.driver);
        EXPECT_EQ(adapter.compat, c.compat);
        EXPECT_EQ(adapter.effectQuality, c.effectQuality);
        EXPECT_EQ(adapter.sceneQuality, c.sceneQuality);
        // The table holds a pointer, so the other side is made a string: this compares characters,
        // not addresses.
        EXPECT_EQ(std::u16string(adapter.driverFamily), c.family);
    }
}
