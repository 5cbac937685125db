#pragma once
#include "Base/rtl/Types.h"

// Information about this machine.

struct HostSystem { u32 major, minor, build, word; char16_t text[64]; };
const HostSystem& HostSystemGet();                    // 6, 0, 6002, 0x17720006, kernel name and release
u32  HostCpuCount();
bool HostCpuId(u32 leaf, u32 out[4]);                 // EAX, EBX, ECX, EDX; false if the processor lacks the leaf
u64  HostCpuCycles();
s32  HostInternetProbe();                             // 0: there is no modem; -1: unknown
s32  HostDvdProbe();                                  // 1 a DVD drive, 0 only other drives, -1 no drive
bool HostUserName(char* out, u32 n);
bool HostComputerName(char* out, u32 n);
void HostRandomBytes(void* out, u32 size);
