#include "Base/Platform/OsSystemInfo.h"
#include "Base/Platform/ExeTime.h"
#include "Base/rtl/Str.h"
#include "Host/Direct3D/Direct3D9.h"
#include "Host/Direct3D/HostD3d.h"
#include "Host/HostFile.h"
#include "Host/HostMemory.h"
#include "Host/HostSystem.h"

namespace {

constexpr u16 DIRECTX_9 = 0x9020;       // the level that comes with Direct3D 9

struct SoundDevice { char name[24], vendor[16]; u32 caps; };
SoundDevice g_sound = {};

template <typename T>
T Saturated(u64 value) {
    return T(std::min<u64>(value, T(~T(0))));
}

u64 Megabytes(u64 bytes) {
    return (bytes + 512 * 1024) >> 20;
}

u16 CpuFeatures() {
    enum Register { A, B, C, D };
    u32 basic[4] = {}, extended[4] = {};
    HostCpuId(1, basic);
    char vendor[12];
    u16 signature;
    OsGetCpuId(vendor, signature);
    if (std::memcmp(vendor, "AuthenticAMD", sizeof vendor) == 0)
        HostCpuId(0x80000001, extended);
    const struct { u32 value; u32 bit; u16 feature; } bits[] = {
        {extended[D], 31, SystemInfoCpu3dNow}, {basic[D], 15, SystemInfoCpuCmov}, {basic[C], 7, SystemInfoCpuSpeedStep},
        {basic[D], 28, SystemInfoCpuThreads},  {basic[D], 23, SystemInfoCpuMmx},  {basic[D], 18, SystemInfoCpuSerial},
        {basic[D], 25, SystemInfoCpuSse},      {basic[D], 26, SystemInfoCpuSse2}, {basic[C], 0, SystemInfoCpuSse3},
        {basic[D], 4, SystemInfoCpuClock},
    };
    u16 features = 0;
    for (const auto& bit : bits)
        features |= bit.value >> bit.bit & 1 ? bit.feature : 0;
    return features;
}

// Counts the processor's cycles over at least 100 ms that begin and end with a step of the clock.
u16 CpuMhz() {
    constexpr u32 span = 100;
    const u32 before = ExeTimeGetMs();
    u32 start, now;
    do {
        start = ExeTimeGetMs();
    } while (start == before);
    const u64 first = HostCpuCycles();
    do {
        now = ExeTimeGetMs();
    } while (now - start < span);
    const u64 cycles = HostCpuCycles() - first, ms = now - start;
    return Saturated<u16>((cycles + 100 * ms) / (1000 * ms));
}

void AddDisplayAdapter(SystemInfoRecord& out) {
    IDirect3D9* direct3d = Direct3DCreate9(D3D_SDK_VERSION);
    if (!direct3d)
        return;
    D3DADAPTER_IDENTIFIER9 adapter;
    if (direct3d->GetAdapterIdentifier(0, 0, &adapter) == D3D_OK) {
        out.adapterDevice = adapter.DeviceId;
        out.adapterDriver = u16(adapter.DriverVersion);
        out.adapterVendor = adapter.VendorId;
        out.videoMemoryMb = Saturated<u16>(Megabytes(HostVideoMemoryBytes()));
    }
    direct3d->Release();
}

} // namespace

void OsGetSystemInfo(SystemInfoRecord& out) {
    out = {};
    out.version = SystemInfoVersion;
    out.size = SystemInfoSize;
    out.cpuCount = Saturated<u8>(HostCpuCount());
    out.cpuFeatures = CpuFeatures();
    OsGetCpuId(out.cpuVendor, out.cpuSignature);
    if (out.cpuFeatures & SystemInfoCpuClock)
        out.cpuMhz = CpuMhz();
    out.osMajor = u8(HostSystemGet().major);
    out.osMinor = u8(HostSystemGet().minor);
    HostMemoryInfo memory;
    HostMemoryGetInfo(memory);
    out.memoryMb = Saturated<u16>(Megabytes(memory.physical));

    const s32 modem = HostInternetProbe(), dvd = HostDvdProbe();
    out.probes = (modem < 0 ? u32(SystemInfoNetUnknown) : modem ? u32(SystemInfoModem) : 0) |
                 (dvd < 0 ? u32(SystemInfoDrivesUnknown) : dvd ? u32(SystemInfoDvd) : 0);
    AddDisplayAdapter(out);
    out.directXLevel = DIRECTX_9;

    std::memcpy(out.soundName, g_sound.name, sizeof out.soundName);
    std::memcpy(out.soundVendor, g_sound.vendor, sizeof out.soundVendor);
    out.soundCaps = g_sound.caps;
}

void OsSetSoundDeviceInfo(const char* name, const char* vendor, u32 voices2d, u32 voices3d, u32 effects) {
    g_sound = {};
    StrCopy(g_sound.name, name, sizeof g_sound.name);
    StrCopy(g_sound.vendor, vendor, sizeof g_sound.vendor);
    g_sound.caps = effects | voices2d << 4 | voices3d << 16;
}

void OsGetCpuId(char vendor[12], u16& signature) {
    u32 r[4] = {};
    HostCpuId(0, r);
    const u32 words[3] = {r[1], r[3], r[2]};
    std::memcpy(vendor, words, sizeof words);
    u32 basic[4] = {};
    HostCpuId(1, basic);
    signature = basic[0] & 0xFFF;
}

u64 OsGetDiskFreeSpace(const char16_t* folder) {
    return HostPathFreeSpace(folder);
}
