#include "Net/Msg/MsgPerf.h"

#include "Base/rtl/Time.h"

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

void MsgPerfAdd(u32 direction, u32 bytes) {
    ASSERT(direction < 2);
    Counter& counter = s_counters[direction];
    const u32 startMs = GetSlotStartMs();
    if (counter.slots[counter.current].startMs != startMs) {
        const std::lock_guard guard(s_lock);
        const u32 next = (counter.current + 1) % SLOT_COUNT;
        if (counter.slots[counter.current].startMs != startMs) {
            counter.slots[next].total = counter.slots[counter.current].total.load();
            counter.slots[next].startMs = startMs;
            counter.current = next;
        }
    }
    counter.slots[counter.current].total += bytes;
}

u32 MsgPerfGetRate(u32 direction) {
    ASSERT(direction < 2);
    const Counter& counter = s_counters[direction];
    const std::lock_guard guard(s_lock);
    const u32 nowMs = GetSlotStartMs();
    const u32 current = counter.current;
    for (u32 i = 1; i < SLOT_COUNT; ++i) {
        const Slot& oldest = counter.slots[(current + i) % SLOT_COUNT];
        const u32 periodMs = nowMs - oldest.startMs;
        if (periodMs > MAX_PERIOD_MS)
            continue;
        return periodMs ? u32(u64(counter.slots[current].total - oldest.total) * 1000 / periodMs) : 0;
    }
    return 0;
}
