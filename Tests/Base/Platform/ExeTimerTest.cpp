/*
 * Checks the timer against real time. Most tests hand it a procedure that records its calls under
 * a lock and sets an event, and the test waits for that event and then compares the count. The
 * destroy test follows its call through an atomic instead. Timers are destroyed with ExeTimerWait
 * while the data their procedure uses still exists, because a running call would go on using it.
 */
#include "Base/Platform/ExeTimer.h"
#include "Base/Platform/Prop.h"
#include "Host/HostClock.h"
#include "Host/HostThread.h"

#include <atomic>
#include <gtest/gtest.h>
#include <mutex>

namespace {

// A timer procedure that records its calls and returns its delays one after another.
struct TestTimer {
    std::mutex lock;
    std::vector<u64> callTimes;
    std::vector<s32> delays;
    PropTable* table = nullptr;
    HostWaitable* called = HostEventCreate(false, false);
    ~TestTimer() { HostWaitableClose(called); }

    // The index is taken before the call is recorded, so call 0 returns delays[0], and calls past
    // the end of the list return ExeTimerNever. With {0, 20, ExeTimerNever}, the second call
    // follows at once and the third about 20 ms later.
    static s32 Proc(void* parameter) {
        auto& testTimer = *static_cast<TestTimer*>(parameter);
        const std::lock_guard locked(testTimer.lock);
        testTimer.table = PropGetThreadTable();
        const size_t i = testTimer.callTimes.size();
        testTimer.callTimes.push_back(HostClockCounter());
        HostEventSet(testTimer.called);
        return i < testTimer.delays.size() ? testTimer.delays[i] : ExeTimerNever;
    }
    u32 Count() {
        const std::lock_guard locked(lock);
        return u32(callTimes.size());
    }
    // Waits until there have been `count` calls. Returns false if there are fewer after 5 seconds, or more.
    bool WaitForCalls(u32 count) {
        // The event only wakes the waiter, and the count decides. The limit applies to each wait,
        // so it starts anew after a call.
        while (Count() < count && HostWait(&called, 1, 5000) == 0) {}
        return Count() == count;
    }
};

struct NewDelay { s32 delayMs, newDelayMs; bool isCalledSoon; };

// For each case, creates a timer, changes its delay with these flags, and checks when it is called.
void CheckSetTime(u32 flags, std::initializer_list<NewDelay> cases) {
    for (const NewDelay& c : cases) {
        TestTimer testTimer;
        ExeTimer* timer;
        ExeTimerCreate(timer, TestTimer::Proc, c.delayMs, &testTimer, nullptr);
        ExeTimerSetTime(timer, c.newDelayMs, flags);
        // Sleeps past an original delay of 1000 ms, so that a timer which kept it is caught. The
        // flag then serves as the expected count; with 0, WaitForCalls doesn't wait.
        if (!c.isCalledSoon)
            HostSleep(1050);
        EXPECT_TRUE(testTimer.WaitForCalls(c.isCalledSoon)) << c.delayMs << " " << c.newDelayMs;
        ExeTimerDestroy(timer, ExeTimerWait);
    }
}

} // namespace

TEST(ExeTimer, CallbackReturnValueSetsNextDelay) {
    TestTimer testTimer;
    testTimer.delays = {0, 20, ExeTimerNever};
    PropTable* table = PropTableCreate(PropEmpty);
    ExeTimer* timer;
    const u64 start = HostClockCounter();
    ExeTimerCreate(timer, TestTimer::Proc, 30, &testTimer, table);
    ASSERT_TRUE(testTimer.WaitForCalls(3));
    HostSleep(40);
    ASSERT_TRUE(testTimer.WaitForCalls(3));
    EXPECT_EQ(testTimer.table, table);
    // The counter runs in nanoseconds, so a delay of 30 ms may be measured at most 1 ms short.
    EXPECT_GE(testTimer.callTimes[0] - start, 29'000'000u);
    EXPECT_GE(testTimer.callTimes[2] - testTimer.callTimes[1], 19'000'000u);
    ExeTimerSetTime(timer, 0);
    EXPECT_TRUE(testTimer.WaitForCalls(4));
    ExeTimerDestroy(timer, ExeTimerWait);
    PropTableDestroy(table);
}

TEST(ExeTimer, SetTimeReplacesDelay) {
    CheckSetTime(0, {
        {1000, 60'000, false},
        {ExeTimerNever, 5, true},
        {1000, ExeTimerNever, false},
        {60'000, -2, false},            // a negative delay is replaced by a long one
    });
}

TEST(ExeTimer, OnlyEarlierFlagNeverPostponesTimer) {
    CheckSetTime(ExeTimerOnlyEarlier, {{5, 60'000, true}, {60'000, 5, true}, {5, ExeTimerNever, true}});
}

TEST(ExeTimer, DestroyWaitsForRunningCall) {
    static std::atomic<u32> state;
    state = 0;
    ExeTimer* timer;
    ExeTimerCreate(timer, [](void*) -> s32 {
        state = 1;
        HostSleep(20);
        state = 2;
        // Asks for another call at once, which would set the state back to 1 if destroying didn't
        // end the repetition.
        return 0;
    }, 0, nullptr, nullptr);
    while (state == 0)
        HostSleep(1);
    ExeTimerDestroy(timer, ExeTimerWait);
    EXPECT_EQ(state, 2u);
    HostSleep(10);
    EXPECT_EQ(state, 2u);
}
