#pragma once
#include "Base/rtl/Types.h"

// The 32-bit millisecond clock. It wraps within a minute after every start, so that no code can rely on its absolute
// value. Compare times by their signed difference (TimeBefore in Base/rtl/PriQ.h).
u32 ExeTimeGetMs();
u64 ExeTimeGetFileTime();       // UTC, 100 ns units since 1601-01-01

// The same clock with the resolution of the performance counter. Each caller keeps its own ExeClock.
struct ExeClock {
    u64 frequency;
    u64 baseCount;
    u32 baseMs;
    u32 lastMs;
};
void ExeClockInit(ExeClock& clock);
u32  ExeClockRead(ExeClock& clock);     // never smaller than the last result
u32  ExeClockStep(ExeClock& clock, u64 count, u32 nowMs);      // like ExeClockRead, for given readings
