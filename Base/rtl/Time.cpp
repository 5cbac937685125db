/*
 * Answers time queries from a simulated clock if the global switch is on and the calling thread
 * has one, and from the real clock otherwise. Each simulated clock sits in its thread's property
 * table, so threads advance theirs independently, while the switch affects all of them. A thread
 * must call TimeSetSimulated once before TimeAdvanceSimulated. Seconds and minutes are derived
 * from the file time, so they follow the simulated clock too.
 */
#include "Base/rtl/Time.h"

#include "Base/Platform/ExeTime.h"
#include "Base/Platform/Prop.h"

#include <atomic>

namespace {

constexpr u64 FILE_TIME_PER_MS = 10'000;
constexpr u64 FILE_TIME_PER_SECOND = 10'000'000;
constexpr u64 FILE_TIME_PER_MINUTE = 600'000'000;
constexpr u64 EPOCH_SECONDS = 12'622'780'800;    // from 1601-01-01 to 2001-01-01: 400 years

struct SimulatedClock {
    u64 fileTime;
    u32 ms;
};

constinit std::atomic<bool> s_useSimulated = false;

SimulatedClock* GetThreadClock() {
    PropTable* table = PropGetThreadTable();
    return table ? static_cast<SimulatedClock*>(table->slots[PropTime]) : nullptr;
}

// Runs during static initialization. The slot holds a void pointer, so the destroyer must cast it
// back before deleting the clock.
const bool s_registered = [] {
    PropRegisterDestroyer(PropTime, [](void* clock) { delete static_cast<SimulatedClock*>(clock); });
    return true;
}();

}

u32 TimeGetMs() {
    const SimulatedClock* clock = s_useSimulated ? GetThreadClock() : nullptr;
    return clock ? clock->ms : ExeTimeGetMs();
}

u32 TimeGetRealMs() { return ExeTimeGetMs(); }

u64 TimeGetFileTime() {
    const SimulatedClock* clock = s_useSimulated ? GetThreadClock() : nullptr;
    return clock ? clock->fileTime : ExeTimeGetFileTime();
}

void TimeSetSimulated(u32 ms, u64 fileTime) {
    ASSERT(fileTime != 0 && PropGetThreadTable() && !GetThreadClock());
    PropSet(PropTime, new SimulatedClock{fileTime, ms});
}

u32 TimeAdvanceSimulated(u32 ms) {
    SimulatedClock* clock = GetThreadClock();
    ASSERT(clock != nullptr);
    // The constant has 64 bits, so this product can't overflow. The tick below wraps, but the file
    // time runs on.
    clock->fileTime += ms * FILE_TIME_PER_MS;
    return clock->ms += ms;
}

void TimeUseSimulatedClock() { s_useSimulated = true; }
void TimeUseRealClock() { s_useSimulated = false; }

u32 TimeGetSeconds() { return TimeFileTimeToSeconds(TimeGetFileTime()); }
u32 TimeGetMinutes() { return u32(TimeGetFileTime() / FILE_TIME_PER_MINUTE - EPOCH_SECONDS / 60); }
u32 TimeFileTimeToSeconds(u64 fileTime) { return u32(fileTime / FILE_TIME_PER_SECOND - EPOCH_SECONDS); }
u64 TimeSecondsToFileTime(u32 seconds) { return (seconds + EPOCH_SECONDS) * FILE_TIME_PER_SECOND; }

void TimeSplitDuration(u32 seconds, TimeUnit* unit, u32* count) {
    // A year has 365.2422 days. A month is a twelfth of it.
    static constexpr struct { TimeUnit unit; u32 seconds; } units[] = {
        {TimeUnit::Years, 31'556'926}, {TimeUnit::Months, 2'629'744}, {TimeUnit::Weeks, 604'800},
        {TimeUnit::Days, 86'400},      {TimeUnit::Hours, 3'600},      {TimeUnit::Minutes, 60},
        {TimeUnit::Seconds, 1},
    };
    // The units go from large to small, so the first that fits is the largest: 90,000 seconds give
    // 1 day, and the remainder is dropped. Zero seconds fit no unit and end at Seconds with count
    // 0.
    for (const auto& candidate : units) {
        if (seconds >= candidate.seconds || candidate.unit == TimeUnit::Seconds) {
            *unit = candidate.unit;
            *count = seconds / candidate.seconds;
            return;
        }
    }
}
