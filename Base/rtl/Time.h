#pragma once
#include "Base/rtl/Types.h"

// The millisecond tick wraps after 49 days, so compare ticks by their signed difference. File times are UTC, in units
// of 100 ns since 1601-01-01. A thread that plays back a recording can have a simulated clock.

u32 TimeGetMs();
u32 TimeGetRealMs();                        // always the real clock, which also advances during an event
u64 TimeGetFileTime();

void TimeSetSimulated(u32 ms, u64 fileTime);
u32 TimeAdvanceSimulated(u32 ms);           // returns the new tick
void TimeUseSimulatedClock();               // for all threads that have set one
void TimeUseRealClock();

// These count from 2001-01-01 00:00 UTC.
u32 TimeGetSeconds();
u32 TimeGetMinutes();
u32 TimeFileTimeToSeconds(u64 fileTime);
u64 TimeSecondsToFileTime(u32 seconds);

enum class TimeUnit : u32 { Seconds, Minutes, Hours, Days, Weeks, Months, Years };
// Returns the largest unit that fits into the duration, and how many times it fits.
void TimeSplitDuration(u32 seconds, TimeUnit* unit, u32* count);
