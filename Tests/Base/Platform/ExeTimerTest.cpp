#include "Base/Platform/ExeTimer.h"
#include "Base/Platform/Prop.h"
#include "Host/HostClock.h"
#include "Host/HostThread.h"

#include <atomic>
#include <gtest/gtest.h>
#include <mutex>

namespace {

// Notes when it was called, and answers with the next of its delays.
struct Probe {
    std::mutex lock;
    std::vector<u64> calls;
    std::vector<s32> delays;
    PropTable* table = nullptr;
    HostWaitable* called = HostEventCreate(false, false);
    ~Probe() { HostWaitableClose(called); }

    static s32 Proc(void* parameter) {
        auto& probe = *static_cast<Probe*>(parameter);
        const std::lock_guard locked(probe.lock);
        probe.table = PropGetThreadTable();
        const size_t i = probe.calls.size();
        probe.calls.push_back(HostClockCounter());
        HostEventSet(probe.called);
        return i < probe.delays.size() ? probe.delays[i] : ExeTimerNever;
    }
    u32 Count() {
        const std::lock_guard locked(lock);
        return u32(calls.size());
    }
    // Whether it has been called so often, and no more, soon.
    bool Reaches(u32 count) {
        while (Count() < count && HostWait(&called, 1, 5000) == 0) {}
        return Count() == count;
    }
};

} // namespace

TEST(ExeTimer, FiresWhenDueUnderItsTableAndAgainAsItAnswers) {
    Probe probe;
    probe.delays = {0, 20, ExeTimerNever};
    PropTable* table = PropTableCreate(PropEmpty);
    ExeTimer* timer;
    const u64 start = HostClockCounter();
    ExeTimerCreate(timer, Probe::Proc, 30, &probe, table);
    ASSERT_TRUE(probe.Reaches(3));
    HostSleep(40);
    ASSERT_TRUE(probe.Reaches(3));
    EXPECT_EQ(probe.table, table);
    EXPECT_GE(probe.calls[0] - start, 29'000'000u);
    EXPECT_GE(probe.calls[2] - probe.calls[1], 19'000'000u);
    ExeTimerSetTime(timer, 0);
    EXPECT_TRUE(probe.Reaches(4));
    ExeTimerDestroy(timer, ExeTimerWait);
    PropTableDestroy(table);
}

TEST(ExeTimer, SetTimeMovesOrOnlyBringsForward) {
    struct { s32 first, then; u32 flags; bool soon; } cases[] = {
        {5, 60'000, ExeTimerOnlyEarlier, true},
        {1000, 60'000, 0, false},
        {60'000, 5, ExeTimerOnlyEarlier, true},
        {ExeTimerNever, 5, 0, true},
        {5, ExeTimerNever, ExeTimerOnlyEarlier, true},
        {1000, ExeTimerNever, 0, false},
        {60'000, -2, 0, false},         // no time in the past, but a late one
    };
    for (const auto& c : cases) {
        Probe probe;
        ExeTimer* timer;
        ExeTimerCreate(timer, Probe::Proc, c.first, &probe, nullptr);
        ExeTimerSetTime(timer, c.then, c.flags);
        if (!c.soon)
            HostSleep(1050);
        EXPECT_TRUE(probe.Reaches(c.soon)) << c.first << " " << c.then;
        ExeTimerDestroy(timer, ExeTimerWait);
    }
}

TEST(ExeTimer, DestroyWaitsForTheCallUnderWay) {
    static std::atomic<u32> state;
    state = 0;
    ExeTimer* timer;
    ExeTimerCreate(timer, [](void*) -> s32 {
        state = 1;
        HostSleep(20);
        state = 2;
        return 0;
    }, 0, nullptr, nullptr);
    while (state == 0)
        HostSleep(1);
    ExeTimerDestroy(timer, ExeTimerWait);
    EXPECT_EQ(state, 2u);
    HostSleep(10);
    EXPECT_EQ(state, 2u);
}
