#pragma once
#include "Base/rtl/Types.h"

// Clocks, the user's locale and text in the 8-bit code page.

u32 HostClockMs();                                    // multimedia timer, tick count
u64 HostClockCounter();                               // performance counter
u64 HostClockFrequency();                             // 1,000,000,000
u64 HostClockFileTime();                              // UTC, 100 ns units since 1601-01-01
u64 HostClockToLocal(u64 fileTime);                   // the same time in the local time zone
struct HostLocale { char language[4], territory[4]; u32 codePage, clockFormat; bool isTraditional; };    // for Chinese
const HostLocale& HostLocaleGet();
// Convert text and return its new length. They write at most `capacity` units, without a terminator.
u32 HostAnsiFromWide(char* out, u32 capacity, const char16_t* text);
u32 HostAnsiToWide(char16_t* out, u32 capacity, const char* text);
