#include "Net/Msg/MsgPerf.h"

#include "Base/rtl/Time.h"

#include <atomic>
#include <mutex>

namespace {

constexpr u32 SLOT_COUNT = 8, SLOT_MS = 512, MAX_PERIOD_MS = 4096;

// The total number of bytes in one direction at the end of a period of SLOT_MS. Periods without traffic have no slot.
struct Slot {
    std::atomic<u32> startMs;
    std::atomic<u32> total;
};
struct Counter {
    std::atomic<u32> current;
    Slot slots[SLOT_COUNT];
};
constinit Counter s_counters[2];
constinit std::mutex s_lock;            // held while the current slot changes

u32 GetSlotStartMs() { return TimeGetMs() & ~(SLOT_MS - 1); }

}  // namespace

// Makes the next slot the current one. It begins with the total of the previous slot.
static void StartSlot(Counter& counter, u32 startMs) {
    const std::lock_guard guard(s_lock);
    const Slot& previous = counter.slots[counter.current];
    if (previous.startMs == startMs)
        return;                         // another thread has just started the slot
    const u32 next = (counter.current + 1) % SLOT_COUNT;
    counter.slots[next].total = previous.total.load();
    counter.slots[next].startMs = startMs;
    counter.current = next;
}

void MsgPerfAdd(u32 direction, u32 bytes) {
    ASSERT(direction < 2);
    Counter& counter = s_counters[direction];
    const u32 startMs = GetSlotStartMs();
    if (counter.slots[counter.current].startMs != startMs)
        StartSlot(counter, startMs);
    counter.slots[counter.current].total += bytes;
}

u32 MsgPerfGetRate(u32 direction) {
    ASSERT(direction < 2);
    const Counter& counter = s_counters[direction];
    const std::lock_guard guard(s_lock);
    const u32 nowMs = GetSlotStartMs();
    const u32 current = counter.current;
    // The slot after the current one is the oldest. Use the oldest one that isn't outdated.
    for (u32 i = 1; i < SLOT_COUNT; ++i) {
        const Slot& slot = counter.slots[(current + i) % SLOT_COUNT];
        const u32 periodMs = nowMs - slot.startMs;
        const bool isOutdated = periodMs > MAX_PERIOD_MS;
        if (isOutdated)
            continue;
        if (!periodMs)
            return 0;
        const u32 bytes = counter.slots[current].total - slot.total;
        return u32(u64(bytes) * 1000 / periodMs);
    }
    return 0;
}
