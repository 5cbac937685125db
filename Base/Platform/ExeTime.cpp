#include "Base/Platform/ExeTime.h"
#include "Host/HostClock.h"

#include <atomic>

// Puts the first readings right before the signed or the unsigned wrap, so that a wrong comparison shows within a
// minute instead of after 24 days.
static u32 OffsetFor(u32 hostMs) {
    const u32 target = (hostMs & 0x80 ? 0x7FFF0000u : 0xFFFF0000u) | (hostMs & 0xFFFF);
    return (target - hostMs) | 1;
}

u32 ExeTimeGetMs() {
    static constinit std::atomic<u32> s_offset{0};      // 0: not chosen yet
    const u32 hostMs = HostClockMs();
    u32 offset = s_offset.load(std::memory_order_relaxed);
    if (!offset) {
        const u32 chosen = OffsetFor(hostMs);
        if (s_offset.compare_exchange_strong(offset, chosen, std::memory_order_relaxed))
            offset = chosen;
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
    constexpr u32 tolerance = 100;
    const u32 byCounter = u32((count - clock.baseCount) * 1000 / clock.frequency);
    const u32 byClock = nowMs - clock.baseMs;
    if (byCounter - byClock <= tolerance || byClock - byCounter <= tolerance) {
        clock.lastMs = clock.baseMs + byCounter;
        if (byCounter > 1000 && byClock > 1000) {
            clock.baseCount += clock.frequency;
            clock.baseMs += 1000;
        }
        return clock.lastMs;
    }
    // One of the two has jumped: go on from the millisecond clock, but never back.
    if (clock.lastMs - nowMs >= 0x7FFFFFFF)
        clock.lastMs = nowMs;
    clock.baseCount = count;
    clock.baseMs = clock.lastMs;
    return clock.lastMs;
}
