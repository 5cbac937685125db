#include "Base/Platform/ExeTime.h"
#include "Host/HostClock.h"

#include <atomic>

// Returns the offset that puts the first reading shortly before the signed or the unsigned 32-bit value wraps. Wrong
// comparisons of times then fail within a minute instead of after 24 days.
static u32 ChooseOffset(u32 hostMs) {
    const u32 target = (hostMs & 0x80 ? 0x7FFF0000u : 0xFFFF0000u) | (hostMs & 0xFFFF);
    return (target - hostMs) | 1;
}

// Adds an offset to the host's clock that makes it wrap soon (see ChooseOffset).
u32 ExeTimeGetMs() {
    static constinit std::atomic<u32> s_offset{0};      // 0: not chosen yet
    const u32 hostMs = HostClockMs();
    u32 offset = s_offset.load(std::memory_order_relaxed);
    if (!offset) {
        const u32 newOffset = ChooseOffset(hostMs);
        const bool isFirst = s_offset.compare_exchange_strong(offset, newOffset, std::memory_order_relaxed);
        if (isFirst)                    // otherwise the call has set `offset` to what another thread has chosen
            offset = newOffset;
    }
    return hostMs + offset;
}

u64 ExeTimeGetFileTime() {
    return HostClockFileTime();
}

void ExeClockInit(ExeClock& clock) {
    clock.frequency = HostClockFrequency();
    clock.baseCount = HostClockCounter();
    clock.baseMs = clock.lastMs = ExeTimeGetMs();
}

u32 ExeClockRead(ExeClock& clock) {
    return ExeClockStep(clock, HostClockCounter(), ExeTimeGetMs());
}

// Called when the performance counter or the millisecond clock has jumped. Continues with the time of the millisecond
// clock, but never goes back. Returns the new time.
static u32 Rebase(ExeClock& clock, u64 count, u32 nowMs) {
    // Times wrap around, so a difference of more than half the range is a negative one.
    constexpr u32 halfRange = 0x7FFFFFFF;
    const bool isNowLater = clock.lastMs - nowMs >= halfRange;
    if (isNowLater)
        clock.lastMs = nowMs;
    clock.baseCount = count;
    clock.baseMs = clock.lastMs;
    return clock.lastMs;
}

// Uses the performance counter, because its resolution is finer, as long as it agrees with the millisecond clock.
u32 ExeClockStep(ExeClock& clock, u64 count, u32 nowMs) {
    constexpr s32 toleranceMs = 100;
    // The time since the base, according to each clock.
    const u32 counterMs = u32((count - clock.baseCount) * 1000 / clock.frequency);
    const u32 clockMs = nowMs - clock.baseMs;
    const s32 differenceMs = s32(counterMs - clockMs);
    const bool clocksAgree = differenceMs >= -toleranceMs && differenceMs <= toleranceMs;
    if (!clocksAgree)
        return Rebase(clock, count, nowMs);
    clock.lastMs = clock.baseMs + counterMs;
    // Move the base forward one second at a time, so that the differences from it never overflow.
    if (counterMs > 1000 && clockMs > 1000) {
        clock.baseCount += clock.frequency;
        clock.baseMs += 1000;
    }
    return clock.lastMs;
}
