/*
 * Sorts an adapter into a family and a class by its PCI ids, then sets the workarounds and quality
 * levels that go with them. Dx9CompatInit looks up the family first, because a device id only has
 * a meaning together with its maker, then the class, then a bit for the system version. With these
 * and the driver version it goes through RULES and combines the flags of the rules that match. The
 * tables are constant and share one numbering of classes, so a class that is added or moved must
 * be changed in each table that refers to it.
 */
#include "Engine/Dx9/Dx9Enum.h"

#include <algorithm>
#include <iterator>

// Tables of graphics chips and the workarounds that they need. Chips of one generation form a class, and all classes of
// one maker form a family.

namespace {

struct Vendor { u16 id; u8 family; };
// The order is free, but the family numbers are not: they index FAMILY_NAMES and LAST_CLASSES, so
// a new family needs an entry in both.
constexpr Vendor VENDORS[] = {{0x121A, 1}, {0x3D3D, 2}, {0x1002, 3}, {0x8086, 4}, {0x102B, 5},
                              {0x10DE, 6}, {0x12D2, 6}, {0x5333, 7}, {0x1039, 8}, {0x1023, 9}};
// Indexed by family, where 0 stands for an unknown maker.
constexpr const char16_t* FAMILY_NAMES[] = {u"",       u"",       u"3dlabs", u"ati", u"intel",
                                            u"matrox", u"nvidia", u"",       u"sis", u""};

// The last class of each family. The next family begins with the class after it.
constexpr u8 LAST_CLASSES[] = {0, 4, 7, 25, 32, 37, 52, 55, 56, 57};
// Family 6 has two vendor ids. All chips with the second one form a class of their own.
constexpr u16 SECOND_VENDOR = 0x12D2;
// Must lie within the classes of family 6, which are 38 to 52, or FindClass could not return it.
constexpr u8  SECOND_VENDOR_CLASS = 38;

// Ranges of device ids. Some ids are in two classes: the first match applies.
struct Chips { u8 chipClass; u16 first, last; };
// Both ends of a range are included. Only entries of the adapter's own family count, so an id can
// occur in several: 0x0100 is class 6 in family 2 but class 41 in family 6. Within a family the
// order decides: 0x0324 is in the ranges of classes 47 and 48, and gives 47.
constexpr Chips CHIPS[] = {
    {1, 0x0003, 0x0004}, {2, 0x0005, 0x0005}, {3, 0x0007, 0x0007}, {4, 0x0009, 0x0009}, {5, 0x0004, 0x0005},
    {5, 0x1004, 0x1004}, {6, 0x0007, 0x0007}, {6, 0x0009, 0x0009}, {6, 0x0100, 0x0100}, {6, 0x0301, 0x0301},
    {6, 0x3D04, 0x3D07}, {7, 0x000A, 0x000A}, {8, 0x4742, 0x4750}, {8, 0x4C47, 0x4C54}, {9, 0x5041, 0x5058},
    {9, 0x5245, 0x534E}, {9, 0x4C46, 0x4C46}, {10, 0x4335, 0x4337}, {11, 0x4337, 0x4337}, {11, 0x4C59, 0x4C5A},
    {12, 0x4C57, 0x4C57}, {13, 0x4237, 0x4237}, {13, 0x4437, 0x4437}, {13, 0x5159, 0x515A}, {13, 0xCAB3, 0xCAB3},
    {14, 0x5144, 0x5144}, {15, 0x5157, 0x5157}, {16, 0x4242, 0x4242}, {16, 0x5148, 0x5155}, {17, 0x4966, 0x496F},
    {17, 0x4C64, 0x4C64}, {17, 0x4C66, 0x4C66}, {17, 0x4C67, 0x4C6F}, {18, 0x514D, 0x516D}, {18, 0x5833, 0x5838},
    {18, 0x7834, 0x7834}, {19, 0x5960, 0x5964}, {19, 0x5940, 0x5942}, {19, 0x5D44, 0x5D44}, {19, 0x5C41, 0x5C41},
    {19, 0x5C43, 0x5C43}, {19, 0x5C61, 0x5C63}, {20, 0x4150, 0x4152}, {21, 0x4E44, 0x4E45}, {21, 0x4E64, 0x4E65},
    {21, 0x4E50, 0x4E50}, {22, 0x4148, 0x4148}, {22, 0x4168, 0x4168}, {22, 0x4E48, 0x4E4B}, {22, 0x4E68, 0x4E6B},
    {23, 0x5B60, 0x5B60}, {23, 0x5B70, 0x5B70}, {23, 0x5B64, 0x5B64}, {23, 0x5B74, 0x5B74}, {24, 0x3E50, 0x3E50},
    {24, 0x3E70, 0x3E70}, {24, 0x3E54, 0x3E54}, {24, 0x3E74, 0x3E74}, {25, 0x4A48, 0x4A4E}, {25, 0x4A68, 0x4A6E},
    {25, 0x5548, 0x5554}, {25, 0x5568, 0x5568}, {26, 0x7800, 0x7800}, {27, 0x7120, 0x712A}, {28, 0x1132, 0x1132},
    {29, 0x2562, 0x2562}, {30, 0x2582, 0x2582}, {30, 0x2782, 0x2782}, {30, 0x2592, 0x2592}, {30, 0x2792, 0x2792},
    {31, 0x2772, 0x2772}, {31, 0x2776, 0x2776}, {31, 0x27A2, 0x27A2}, {31, 0x27A6, 0x27A6}, {31, 0x2972, 0x2973},
    {32, 0x29A2, 0x29A3}, {32, 0x2A02, 0x2A03}, {32, 0x2992, 0x2993}, {33, 0x1000, 0x1001}, {34, 0x0520, 0x0521},
    {35, 0x0525, 0x0525}, {36, 0x1525, 0x1525}, {37, 0x1527, 0x1527}, {37, 0x2527, 0x2527}, {38, 0x0018, 0x0019},
    {39, 0x0020, 0x0020}, {40, 0x0028, 0x002D}, {40, 0x00A0, 0x00A0}, {40, 0x002E, 0x002F}, {41, 0x0100, 0x010F},
    {42, 0x0110, 0x011F}, {42, 0x0150, 0x015F}, {42, 0x0170, 0x0173}, {42, 0x0180, 0x018F}, {45, 0x0174, 0x017C},
    {43, 0x0200, 0x020F}, {44, 0x0250, 0x025F}, {44, 0x0280, 0x028F}, {46, 0x0300, 0x031F}, {46, 0x0330, 0x0338},
    {46, 0x0341, 0x0343}, {47, 0x0321, 0x0324}, {48, 0x031A, 0x031B}, {48, 0x0324, 0x032C}, {49, 0x014F, 0x014F},
    {49, 0x0221, 0x0221}, {49, 0x00F3, 0x00F3}, {49, 0x0161, 0x0162}, {49, 0x0167, 0x0167}, {49, 0x0164, 0x0164},
    {50, 0x00F1, 0x00F2}, {50, 0x0140, 0x0148}, {51, 0x0040, 0x004E}, {51, 0x00F0, 0x00F0}, {51, 0x00F9, 0x00F9},
    {51, 0x00C0, 0x00C2}, {51, 0x00C8, 0x00C9}, {52, 0x0091, 0x0092}, {52, 0x0099, 0x0099}, {53, 0x8A20, 0x8A21},
    {54, 0x8A22, 0x8A23}, {54, 0x8C10, 0x8C12}, {55, 0x9102, 0x9102}, {56, 0x6300, 0x6300},
};

// Recommended quality of effects and of the scene, for ranges of classes. All others keep the default.
struct Quality { u8 firstClass, lastClass, effects, scene; };
// The ranges must not overlap, or the later one would win. Class 18 lies between two ranges and
// keeps the default, as does class 0, an unknown chip.
constexpr Quality QUALITIES[] = {{13, 15, 1, 0}, {16, 17, 1, 1}, {19, 24, 1, 1}, {25, 25, 2, 2}, {26, 29, 0, 0},
                                 {30, 32, 1, 1}, {38, 42, 0, 0}, {43, 44, 1, 1}, {45, 45, 0, 1}, {46, 46, 1, 1},
                                 {47, 48, 0, 1}, {49, 49, 1, 1}, {50, 52, 2, 2}};

// Versions of the operating system: 4.0, 4.10, 4.90, 5.0, 5.1 and 6.0. Rules have a bit for each of them.
constexpr u16 SYSTEMS[] = {0x0004, 0x0A04, 0x5A04, 0x0005, 0x0105, 0x0006};
// Each bit is 1 shifted by the position in SYSTEMS, so the two must change together: 6.0 is at
// index 5, which gives 0x20. SYSTEMS has the major number in the low byte, so 4.10 is 0x0A04.
constexpr u8  ANY_SYSTEM = 0, SYSTEM_4_0 = 1, SYSTEM_4_10 = 2, SYSTEM_4_90 = 4, SYSTEM_6_0 = 0x20;
constexpr u8  SYSTEMS_4 = SYSTEM_4_0 | SYSTEM_4_10 | SYSTEM_4_90;

constexpr u64 Version(u64 a, u64 b, u64 c, u64 d) { return a << 48 | b << 32 | c << 16 | d; }
constexpr u64 ANY_VERSION = Version(65535, 65535, 65535, 65535);

// The workarounds for drivers from version `from` up to, but not including, `to`. A family, class or system of 0
// matches all of them.
struct Rule { u8 family, firstClass, lastClass, systems; u64 from, to; u32 compat; };
// Rules only add flags, so their order doesn't matter. Some builds are listed twice, with 4 and
// with 6 as the first part, because one range from 4.14.10.5664 to 6.14.10.5673 would also take in
// everything between. For class 43 on system 5.1 with driver 6.14.10.5670, the matching rules give
// AVOID_DXT1, NO_BUMP, CLIP_BY_PROJECTION, NO_ANTIALIAS and OLD_DRIVER.
constexpr Rule RULES[] = {
    {3, 8, 9, ANY_SYSTEM, 0, ANY_VERSION, DX9_COMPAT_NO_32_BIT_TEXTURES},
    {6, 0, 0, ANY_SYSTEM, 0, Version(6, 0, 0, 0), DX9_COMPAT_DEPTH_16},
    {6, 0, 0, ANY_SYSTEM, Version(4, 13, 1, 1240), Version(4, 13, 1, 1241), DX9_COMPAT_PLAIN_LOCKS},
    {6, 0, 0, ANY_SYSTEM, Version(5, 13, 1, 1240), Version(5, 13, 1, 1241), DX9_COMPAT_PLAIN_LOCKS},
    {6, 0, 0, ANY_SYSTEM, 0, Version(6, 13, 10, 4072), DX9_COMPAT_TARGET_DEPTH},
    {6, 41, 43, ANY_SYSTEM, 0, ANY_VERSION, DX9_COMPAT_AVOID_DXT1},
    {6, 43, 43, ANY_SYSTEM, 0, ANY_VERSION, DX9_COMPAT_NO_BUMP},
    {6, 41, 44, ANY_SYSTEM, 0, ANY_VERSION, DX9_COMPAT_CLIP_BY_PROJECTION},
    {3, 13, 15, ANY_SYSTEM, 0, ANY_VERSION, DX9_COMPAT_NO_ANISOTROPY},
    {6, 46, 48, ANY_SYSTEM, Version(4, 14, 10, 5664), Version(4, 14, 10, 5673), DX9_COMPAT_NO_HAZE},
    {6, 46, 48, ANY_SYSTEM, Version(6, 14, 10, 5664), Version(6, 14, 10, 5673), DX9_COMPAT_NO_HAZE},
    {6, 0, 0, SYSTEM_4_10 | SYSTEM_4_90, 0, ANY_VERSION, DX9_COMPAT_KEEP_CURSOR},
    {3, 10, 10, ANY_SYSTEM, Version(4, 14, 10, 6094), Version(4, 14, 10, 6497), DX9_COMPAT_SOFTWARE_VERTICES},
    {3, 10, 10, ANY_SYSTEM, Version(6, 14, 10, 6094), Version(6, 14, 10, 6497), DX9_COMPAT_SOFTWARE_VERTICES},
    {3, 13, 13, ANY_SYSTEM, Version(4, 14, 10, 6094), Version(4, 14, 10, 6497), DX9_COMPAT_SOFTWARE_VERTICES},
    {3, 13, 13, ANY_SYSTEM, Version(6, 14, 10, 6094), Version(6, 14, 10, 6497), DX9_COMPAT_SOFTWARE_VERTICES},
    {4, 27, 27, ANY_SYSTEM, 0, ANY_VERSION, DX9_COMPAT_NO_TARGETS},
    {6, 39, 40, ANY_SYSTEM, 0, ANY_VERSION, DX9_COMPAT_NO_TARGETS},
    {6, 0, 0, ANY_SYSTEM, Version(4, 14, 10, 5664), Version(4, 14, 10, 5673), DX9_COMPAT_NO_ANTIALIAS},
    {6, 0, 0, ANY_SYSTEM, Version(6, 14, 10, 5664), Version(6, 14, 10, 5673), DX9_COMPAT_NO_ANTIALIAS},
    {3, 16, 19, ANY_SYSTEM, 0, ANY_VERSION, DX9_COMPAT_SKIN_ON_CPU},
    {4, 30, 32, ANY_SYSTEM, 0, ANY_VERSION, DX9_COMPAT_FORCE_VERTEX_SHADERS | DX9_COMPAT_SOFTWARE_VERTICES},
    {4, 26, 29, ANY_SYSTEM, 0, ANY_VERSION, DX9_COMPAT_MEMORY_16},
    {4, 30, 32, ANY_SYSTEM, 0, ANY_VERSION, DX9_COMPAT_MEMORY_64},
    {3, 0, 0, SYSTEMS_4, Version(4, 14, 1, 512), ANY_VERSION,
     DX9_COMPAT_NO_VERTEX_SHADERS | DX9_COMPAT_NO_PIXEL_SHADERS},
    {0, 0, 0, SYSTEMS_4, 0, ANY_VERSION, DX9_COMPAT_NO_VERTEX_SHADERS | DX9_COMPAT_NO_PIXEL_SHADERS},
    {6, 0, 0, SYSTEM_6_0, 0, ANY_VERSION, DX9_COMPAT_NO_RESET},
    {3, 0, 0, ANY_SYSTEM, Version(4, 14, 10, 0), Version(4, 14, 10, 9138), DX9_COMPAT_OLD_DRIVER},
    {3, 0, 0, ANY_SYSTEM, Version(6, 14, 10, 0), Version(6, 14, 10, 6476), DX9_COMPAT_OLD_DRIVER},
    {6, 0, 0, ANY_SYSTEM, Version(4, 14, 10, 0), Version(4, 14, 10, 6176), DX9_COMPAT_OLD_DRIVER},
    {6, 0, 0, ANY_SYSTEM, Version(6, 14, 10, 0), Version(6, 14, 10, 6177), DX9_COMPAT_OLD_DRIVER},
};

u8 FindFamily(u32 vendorId) {
    for (const Vendor& vendor : VENDORS)
        if (vendor.id == vendorId)
            return vendor.family;
    // With family 0 no chip is recognised, and only rules that name neither a family nor a class
    // can match.
    return 0;
}

u8 FindClass(u8 family, u32 vendorId, u32 deviceId) {
    for (const Chips& chips : CHIPS) {
        // Family 0 is excluded first, since the index before it would be outside the table. Family
        // 3 has the classes above 7 and up to 25.
        bool isSameFamily =
            family && chips.chipClass > LAST_CLASSES[family - 1] && chips.chipClass <= LAST_CLASSES[family];
        // Both sides must agree. Device 0x0018 is class 38 with vendor 0x12D2 but unknown with
        // 0x10DE, although both vendors are family 6.
        bool isSameVendor = (chips.chipClass == SECOND_VENDOR_CLASS) == (vendorId == SECOND_VENDOR);
        if (isSameFamily && isSameVendor && deviceId >= chips.first && deviceId <= chips.last)
            return chips.chipClass;
    }
    // A chip of class 0 can still have a known family, and then gets the rules for that whole
    // family.
    return 0;
}

// Returns true if a rule applies to this chip, system and driver. A family, class or system of 0 in the rule matches
// all of them.
bool Matches(const Rule& rule, u8 family, u8 chipClass, u32 systemBit, u64 driverVersion) {
    if (rule.family && rule.family != family)
        return false;
    // Unknown chips fail here, because class 0 is below the start of any class range. If
    // firstClass is 0, lastClass is ignored.
    if (rule.firstClass && (chipClass < rule.firstClass || chipClass > rule.lastClass))
        return false;
    if (rule.systems && !(rule.systems & systemBit))
        return false;
    // The upper end is excluded, so a range from build 1240 to 1241 matches just one build.
    return driverVersion >= rule.from && driverVersion < rule.to;
}

}  // namespace

// Replaces compat, but writes the quality levels only for classes in QUALITIES. The adapter must
// therefore already hold its default levels.
void Dx9CompatInit(Dx9Adapter& adapter, const D3DADAPTER_IDENTIFIER9& identifier, u16 systemVersion) {
    adapter.vendorId = identifier.VendorId;
    adapter.deviceId = identifier.DeviceId;
    u8 family = FindFamily(identifier.VendorId);
    u8 chipClass = FindClass(family, identifier.VendorId, identifier.DeviceId);
    adapter.driverFamily = FAMILY_NAMES[family];

    auto system = std::find(std::begin(SYSTEMS), std::end(SYSTEMS), systemVersion);
    // System 5.1 arrives as 0x0105, is found at index 4 and gets bit 0x10. A version that isn't in
    // the table, such as 0x0106, gets no bit, so rules that name systems don't apply to it.
    u32 systemBit = system == std::end(SYSTEMS) ? 0 : 1u << (system - SYSTEMS);

    // Clip planes differ between drivers. Tilting the near plane instead works with all of them.
    adapter.compat = DX9_COMPAT_CLIP_BY_PROJECTION;
    // There is no early exit, as one adapter can need several workarounds. The flag set above
    // stays on whatever the rules say.
    for (const Rule& rule : RULES)
        if (Matches(rule, family, chipClass, systemBit, identifier.DriverVersion))
            adapter.compat |= rule.compat;

    for (const Quality& quality : QUALITIES) {
        if (chipClass >= quality.firstClass && chipClass <= quality.lastClass) {
            adapter.effectQuality = quality.effects;
            adapter.sceneQuality = quality.scene;
        }
    }
}
