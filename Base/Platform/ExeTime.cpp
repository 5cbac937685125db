#include "Base/Platform/ExeTime.h"
#include "Host/HostClock.h"

#include <atomic>

// Returns the offset that puts the first reading shortly before the signed or the unsigned 32-bit value wraps. Wrong
// comparisons of times then fail within a minute instead of after 24 days.
static u32 ChooseOffset(u32 hostMs) {
    const u32 target = (hostMs & 0x80 ? 0x7FFF0000u : 0xFFFF0000u) | (hostMs & 0xFFFF);
    return (target - hostMs) | 1;
}

u32 ExeTimeGetMs() {
    static constinit std::atomic<u32> s_offset{0};      // 0: not chosen yet
    const u32 hostMs = HostClockMs();
    u32 offset = s_offset.load(std::memory_order_relaxed);
    if (!offset) {
        const u32 newOffset = ChooseOffset(hostMs);
        if (s_offset.compare_exchange_strong(offset, newOffset, std::memory_order_relaxed))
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

u32 ExeClockStep(ExeClock& clock, u64 count, u32 nowMs) {
    constexpr u32 toleranceMs = 100;
    const u32 counterMs = u32((count - clock.baseCount) * 1000 / clock.frequency);      // since the base
    const u32 clockMs = nowMs - clock.baseMs;
    const bool clocksAgree = counterMs - clockMs <= toleranceMs || clockMs - counterMs <= toleranceMs;
    if (clocksAgree) {
        clock.lastMs = clock.baseMs + counterMs;
        // Let the base follow second by second, so that the differences from it never overflow.
        if (counterMs > 1000 && clockMs > 1000) {
            clock.baseCount += clock.frequency;
            clock.baseMs += 1000;
        }
        return clock.lastMs;
    }
    // One of the two clocks has jumped. Continue from the millisecond clock, but never go back.
    const bool isNowLater = clock.lastMs - nowMs >= 0x7FFFFFFF;         // the difference wraps around if it is negative
    if (isNowLater)
        clock.lastMs = nowMs;
    clock.baseCount = count;
    clock.baseMs = clock.lastMs;
    return clock.lastMs;
}
