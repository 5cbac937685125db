#pragma once
#include "Base/rtl/Types.h"

// Information about the player's machine for the servers. Values that can't be determined are 0.

constexpr u32 SystemInfoSize = 92, SystemInfoVersion = 3;

enum : u16 {
    SystemInfoCpu3dNow = 1, SystemInfoCpuCmov = 2, SystemInfoCpuSpeedStep = 4, SystemInfoCpuThreads = 8,
    SystemInfoCpuMmx = 0x10, SystemInfoCpuSerial = 0x20, SystemInfoCpuSse = 0x40, SystemInfoCpuSse2 = 0x80,
    SystemInfoCpuSse3 = 0x100, SystemInfoCpuClock = 0x200,
};
enum : u32 { SystemInfoModem = 1, SystemInfoNetUnknown = 2, SystemInfoDvd = 4, SystemInfoDrivesUnknown = 8 };

// Sent as it is in memory: little-endian, without padding.
struct SystemInfoRecord {
    u8   version, reserved1;
    u16  size;
    u8   cpuCount, reserved2;
    u16  cpuFeatures, cpuMhz, cpuSignature;
    char cpuVendor[12];             // not terminated
    u8   osMajor, osMinor;
    u16  memoryMb;
    u32  probes;    // SystemInfoModem to SystemInfoDrivesUnknown
    u32  adapterDevice, adapterDriver, adapterVendor;
    u16  videoMemoryMb, directXLevel;
    char soundName[24], soundVendor[16];
    u32  soundCaps;                 // bits 0 to 3 environment effects, 4 to 15 2-D voices, 16 to 31 3-D voices
};
static_assert(sizeof(SystemInfoRecord) == SystemInfoSize);

void OsGetSystemInfo(SystemInfoRecord& out);            // takes at least 100 ms: call it only once
void OsSetSoundDeviceInfo(const char* name, const char* vendor, u32 voices2d, u32 voices3d, u32 effects);
void OsGetCpuId(char vendor[12], u16& signature);
u64  OsGetDiskFreeSpace(const char16_t* folder);        // bytes available to the user, 0 if unknown
