#pragma once
#include "Base/rtl/Types.h"

// The 32-bit millisecond clock. It wraps within a minute of every start, so that nobody can rely on its value:
// compare times by their signed difference (TimeBefore in Base/rtl/PriQ.h).
u32 ExeTimeGetMs();
u64 ExeTimeGetFileTime();       // UTC, 100 ns units since 1601-01-01

// The same clock, corrected with the performance counter. Each user has one of its own.
struct ExeClock {
    u64 frequency;
    u64 baseCount;
    u32 baseMs;
    u32 lastMs;
};
void ExeClockInit(ExeClock& clock);
u32  ExeClockRead(ExeClock& clock);     // never smaller than the reading before
u32  ExeClockStep(ExeClock& clock, u64 count, u32 nowMs);      // ExeClockRead from given readings
