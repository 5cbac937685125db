/*
 * Collects facts about the machine into one fixed-size record. OsGetSystemInfo clears the record
 * first, so whatever a later step can't find out stays 0, and then queries the host layer and
 * Direct3D. The sound fields are copied from g_sound, so OsSetSoundDeviceInfo has to run earlier
 * for them to be filled.
 */
#include "Base/Platform/OsSystemInfo.h"
#include "Base/Platform/ExeTime.h"
#include "Base/rtl/Str.h"
#include "Host/Direct3D/Direct3D9.h"
#include "Host/Direct3D/HostD3d.h"
#include "Host/HostFile.h"
#include "Host/HostMemory.h"
#include "Host/HostSystem.h"

namespace {

constexpr u16 DIRECTX_9 = 0x9020;       // the level that includes Direct3D 9

struct SoundDevice { char name[24], vendor[16]; u32 caps; };
SoundDevice g_sound = {};

// Converts a value to a smaller type. If it doesn't fit, returns the maximum of that type.
template <typename T>
T ClampTo(u64 value) {
    // T must be unsigned, so that all bits set is its maximum: 70000 becomes 65535 for u16.
    return T(std::min<u64>(value, T(~T(0))));
}

u64 ToMegabytes(u64 bytes) {
    // Adding half a megabyte rounds to the nearest one: 1.5 MB gives 2.
    return (bytes + 512 * 1024) >> 20;
}

u16 GetCpuFeatures() {
    enum Register { EAX, EBX, ECX, EDX };
    u32 basic[4] = {}, extended[4] = {};
    HostCpuId(1, basic);
    char vendor[12];
    u16 signature;
    OsGetCpuId(vendor, signature);
    // The vendor has no terminator, so exactly 12 bytes are compared. For other vendors `extended`
    // stays zero, and 3DNow is not reported.
    if (std::memcmp(vendor, "AuthenticAMD", sizeof vendor) == 0)
        HostCpuId(0x80000001, extended);
    // The bit of each feature in the processor's registers.
    const struct { u32 value; u32 bit; u16 feature; } rows[] = {
        {extended[EDX], 31, SystemInfoCpu3dNow}, {basic[EDX], 15, SystemInfoCpuCmov},
        {basic[ECX], 7, SystemInfoCpuSpeedStep}, {basic[EDX], 28, SystemInfoCpuThreads},
        {basic[EDX], 23, SystemInfoCpuMmx},      {basic[EDX], 18, SystemInfoCpuSerial},
        {basic[EDX], 25, SystemInfoCpuSse},      {basic[EDX], 26, SystemInfoCpuSse2},
        {basic[ECX], 0, SystemInfoCpuSse3},      {basic[EDX], 4, SystemInfoCpuClock},
    };
    u16 features = 0;
    for (const auto& row : rows) {
        if (row.value >> row.bit & 1)
            features |= row.feature;
    }
    return features;
}

// Counts the processor's cycles for at least 100 ms. The measurement starts and ends when the millisecond clock
// advances.
u16 MeasureCpuMhz() {
    constexpr u32 minDurationMs = 100;
    const u32 initialMs = ExeTimeGetMs();
    u32 startMs, endMs;
    do {
        // Waiting for a fresh tick keeps a partly elapsed millisecond out of the measurement.
        startMs = ExeTimeGetMs();
    } while (startMs == initialMs);
    const u64 startCycles = HostCpuCycles();
    do {
        // The unsigned difference stays correct even if the millisecond clock wraps around between
        // the two readings.
        endMs = ExeTimeGetMs();
    } while (endMs - startMs < minDurationMs);
    // With 299,990,000 cycles in 100 ms, the result is 300,000,000 / 100,000 = 3000.
    const u64 cycles = HostCpuCycles() - startCycles, ms = endMs - startMs;
    // 1 MHz is 1000 cycles per ms. Round up if at most 0.1 MHz is missing: 2999.9 MHz should read 3000.
    return ClampTo<u16>((cycles + 100 * ms) / (1000 * ms));
}

void AddDisplayAdapter(SystemInfoRecord& out) {
    IDirect3D9* direct3d = Direct3DCreate9(D3D_SDK_VERSION);
    if (!direct3d)
        return;
    D3DADAPTER_IDENTIFIER9 adapter;
    // If this fails, the adapter fields and the video memory keep the zeros set by
    // OsGetSystemInfo. The interface is released either way.
    if (direct3d->GetAdapterIdentifier(0, 0, &adapter) == D3D_OK) {
        out.adapterDevice = adapter.DeviceId;
        out.adapterDriver = u16(adapter.DriverVersion);
        out.adapterVendor = adapter.VendorId;
        out.videoMemoryMb = ClampTo<u16>(ToMegabytes(HostVideoMemoryBytes()));
    }
    direct3d->Release();
}

} // namespace

void OsGetSystemInfo(SystemInfoRecord& out) {
    out = {};
    out.version = SystemInfoVersion;
    out.size = SystemInfoSize;
    out.cpuCount = ClampTo<u8>(HostCpuCount());
    out.cpuFeatures = GetCpuFeatures();
    OsGetCpuId(out.cpuVendor, out.cpuSignature);
    // Without a cycle counter the speed stays 0, and the wait of at least 100 ms is skipped.
    if (out.cpuFeatures & SystemInfoCpuClock)
        out.cpuMhz = MeasureCpuMhz();
    out.osMajor = u8(HostSystemGet().major);
    out.osMinor = u8(HostSystemGet().minor);
    HostMemoryInfo memory;
    HostMemoryGetInfo(memory);
    out.memoryMb = ClampTo<u16>(ToMegabytes(memory.physical));

    const s32 modem = HostInternetProbe(), dvd = HostDvdProbe();      // negative if unknown
    // A probe result of 0 sets no bit, so "none" and "unknown" remain distinct in the record.
    if (modem)
        out.probes |= modem < 0 ? SystemInfoNetUnknown : SystemInfoModem;
    if (dvd)
        out.probes |= dvd < 0 ? SystemInfoDrivesUnknown : SystemInfoDvd;
    AddDisplayAdapter(out);
    out.directXLevel = DIRECTX_9;

    // The sizes are those of the record's fields, so the arrays in SoundDevice must not be
    // smaller.
    std::memcpy(out.soundName, g_sound.name, sizeof out.soundName);
    std::memcpy(out.soundVendor, g_sound.vendor, sizeof out.soundVendor);
    out.soundCaps = g_sound.caps;
}

void OsSetSoundDeviceInfo(const char* name, const char* vendor, u32 voices2d, u32 voices3d, u32 effects) {
    g_sound = {};
    StrCopy(g_sound.name, name, sizeof g_sound.name);
    StrCopy(g_sound.vendor, vendor, sizeof g_sound.vendor);
    // Nothing is masked here: effects must be below 16 and voices2d below 4096, or they spill into
    // the next field. For example, effects 3 with 32 2-D and 16 3-D voices gives 0x100203.
    g_sound.caps = effects | voices2d << 4 | voices3d << 16;
}

void OsGetCpuId(char vendor[12], u16& signature) {
    u32 registers[4] = {};                  // EAX, EBX, ECX, EDX
    HostCpuId(0, registers);
    // The processor returns the vendor's text in the order EBX, EDX, ECX, for example "Genu",
    // "ineI", "ntel".
    const u32 vendorParts[3] = {registers[1], registers[3], registers[2]};
    std::memcpy(vendor, vendorParts, sizeof vendorParts);
    HostCpuId(1, registers);
    // Keeps the stepping, model and family, 4 bits each: 0x6FB is family 6, model 15, stepping 11.
    signature = registers[0] & 0xFFF;
}

u64 OsGetDiskFreeSpace(const char16_t* folder) {
    return HostPathFreeSpace(folder);
}
