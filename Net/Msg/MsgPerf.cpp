#include "Net/Msg/MsgPerf.h"

#include "Base/rtl/Time.h"

#include <mutex>

namespace {

constexpr u32 SLOT_COUNT = 8, SLOT_MS = 512, SPAN_MS = 4096;

// The running total of a direction at the end of each of the last spans in which there was any traffic.
struct Slot {
    std::atomic<u32> start;             // ms
    std::atomic<u32> total;
};
struct Counter {
    std::atomic<u32> current;
    Slot slots[SLOT_COUNT];
};
constinit Counter s_counters[2];
constinit std::mutex s_lock;            // of changes to another slot

u32 SlotStart() { return TimeGetMs() & ~(SLOT_MS - 1); }

}  // namespace

void MsgPerfAdd(u32 direction, u32 bytes) {
    ASSERT(direction < 2);
    Counter& counter = s_counters[direction];
    const u32 start = SlotStart();
    if (counter.slots[counter.current].start != start) {
        const std::lock_guard guard(s_lock);
        const u32 next = (counter.current + 1) % SLOT_COUNT;
        if (counter.slots[counter.current].start != start) {
            counter.slots[next].total = counter.slots[counter.current].total.load();
            counter.slots[next].start = start;
            counter.current = next;
        }
    }
    counter.slots[counter.current].total += bytes;
}

u32 MsgPerfGetRate(u32 direction) {
    ASSERT(direction < 2);
    const Counter& counter = s_counters[direction];
    const std::lock_guard guard(s_lock);
    const u32 now = SlotStart();
    const u32 current = counter.current;
    for (u32 i = 1; i < SLOT_COUNT; ++i) {
        const Slot& oldest = counter.slots[(current + i) % SLOT_COUNT];
        const u32 ms = now - oldest.start;
        if (ms > SPAN_MS)
            continue;
        return ms ? u32(u64(counter.slots[current].total - oldest.total) * 1000 / ms) : 0;
    }
    return 0;
}
