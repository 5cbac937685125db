#pragma once
#include "Base/rtl/Types.h"

// The millisecond tick wraps after 49 days: compare ticks by their signed difference. File time is UTC in units
// of 100 ns since 1601-01-01. A thread that plays back a recording can have a simulated clock.

u32 TimeGetMs();
u32 TimeGetRealMs();                        // goes on within an event, where the other one stands still
u64 TimeGetFileTime();

void TimeSetSimulated(u32 ms, u64 fileTime);
u32 TimeAdvanceSimulated(u32 ms);           // the new tick
void TimeUseSimulatedClock();               // all threads that have set one read it
void TimeUseRealClock();

// Since 2001-01-01 00:00 UTC.
u32 TimeGetSeconds();
u32 TimeGetMinutes();
u32 TimeFileTimeToSeconds(u64 fileTime);
u64 TimeSecondsToFileTime(u32 seconds);

enum class TimeUnit : u32 { Seconds, Minutes, Hours, Days, Weeks, Months, Years };
// The largest unit that the duration fills, and how many of it.
void TimeSplitDuration(u32 seconds, TimeUnit* unit, u32* count);
