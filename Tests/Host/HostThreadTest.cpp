/*
 * Checks events, waits and threads, which share one handle type: HostWait takes an array of them
 * and returns the index of the one that ended the wait, or HostTimedOut. The first two tests pin
 * down how events reset, the third how long a timeout lasts, and the last two follow a thread from
 * its creation to the closing of its handle. A created thread runs only after HostThreadStart.
 */
#include "Host/HostClock.h"
#include "Host/HostThread.h"

#include <atomic>
#include <fstream>
#include <gtest/gtest.h>

TEST(HostThread, AutoResetEventReleasesOneWaiterPerSet) {
    struct Shared {
        HostWaitable* event = HostEventCreate(false, false);
        std::atomic<u32> releasedCount{0};
    } shared;
    HostWaitable* threads[3];
    for (HostWaitable*& thread : threads) {
        thread = HostThreadCreate([](void* argument) -> u32 {
            auto& shared = *static_cast<Shared*>(argument);
            HostWait(&shared.event, 1, HostForever);
            return ++shared.releasedCount;
        }, &shared, u"Waiter");
        HostThreadStart(thread);
    }
    for (u32 setCount = 1; setCount <= 3; ++setCount) {
        HostSleep(20);
        // The pause gives a wrongly released waiter time to count itself before the check.
        EXPECT_EQ(shared.releasedCount, setCount - 1);
        HostEventSet(shared.event);
        // A finished thread stays signalled, so from the second round on this can return at once
        // for an earlier thread. The loop below therefore waits for the count itself.
        ASSERT_LT(HostWait(threads, 3, 5000), 3u);
        for (u32 ms = 0; shared.releasedCount < setCount && ms < 5000; ++ms)
            HostSleep(1);
    }
    u32 codeSum = 0, code = 0;                        // each thread returns how many were released before it, plus 1
    for (HostWaitable* thread : threads) {
        EXPECT_EQ(HostWait(&thread, 1, 5000), 0u);
        EXPECT_TRUE(HostThreadExitCode(thread, code));
        codeSum += code;
        HostWaitableClose(thread);
    }
    EXPECT_EQ(codeSum, 1u + 2 + 3);
    HostWaitableClose(shared.event);
}

TEST(HostThread, WaitResetsOnlyTheFirstSignalledEvent) {
    HostWaitable* stop = HostEventCreate(true, false);
    HostWaitable* work = HostEventCreate(false, true);
    HostWaitable* more = HostEventCreate(false, true);
    HostWaitable* objects[] = {stop, work, more};
    // The event is signalled since its creation. Setting it again doesn't store a second release,
    // so the second wait gets index 2.
    HostEventSet(work);
    EXPECT_EQ(HostWait(objects, 3, 0), 1u);
    EXPECT_EQ(HostWait(objects, 3, 0), 2u);
    EXPECT_EQ(HostWait(objects, 3, 0), HostTimedOut);
    HostEventSet(stop);
    HostEventSet(work);
    // The manual-reset event has the lowest index and stays signalled, so it hides the work event
    // until it is reset.
    EXPECT_EQ(HostWait(objects, 3, 0), 0u);
    EXPECT_EQ(HostWait(objects, 3, 0), 0u);
    HostEventReset(stop);
    EXPECT_EQ(HostWait(objects, 3, 0), 1u);
    for (HostWaitable* object : objects)
        HostWaitableClose(object);
}

TEST(HostThread, TimeoutsAreNeverTooShort) {
    HostWaitable* event = HostEventCreate(false, false);
    for (const u32 ms : {1, 7, 30}) {
        const u64 start = HostClockCounter();
        EXPECT_EQ(HostWait(&event, 1, ms), HostTimedOut);
        // The counter runs in nanoseconds: 7 ms must take at least 7,000,000.
        EXPECT_GE(HostClockCounter() - start, ms * 1'000'000ull);
    }
    HostWaitableClose(event);
}

TEST(HostThread, ThreadsWaitForTheirStartAndReturnTheirExitCode) {
    static std::atomic<bool> hasRun;
    static std::string name;
    hasRun = false;
    HostWaitable* thread = HostThreadCreate([](void*) -> u32 {
        hasRun = true;
        std::getline(std::ifstream("/proc/thread-self/comm"), name);
        HostThreadExit(42);
    }, nullptr, u"Fünfzehn Zeichen");
    HostSleep(20);
    EXPECT_FALSE(hasRun);
    u32 code = 0;
    EXPECT_FALSE(HostThreadExitCode(thread, code));
    HostThreadStart(thread);
    EXPECT_EQ(HostWait(&thread, 1, 5000), 0u);
    EXPECT_EQ(HostWait(&thread, 1, 0), 0u);
    EXPECT_TRUE(HostThreadExitCode(thread, code));
    EXPECT_EQ(code, 42u);
    // Linux keeps 15 bytes of a thread's name. The umlaut takes two in UTF-8, so 14 characters
    // remain.
    EXPECT_EQ(name, "Fünfzehn Zeich");
    HostWaitableClose(thread);
}

TEST(HostThread, ThreadsContinueAfterTheirHandleIsClosed) {
    HostWaitable* done = HostEventCreate(true, false);
    for (u32 i = 0; i < 50; ++i) {
        HostWaitable* thread = HostThreadCreate([](void* event) -> u32 {
            HostEventSet(static_cast<HostWaitable*>(event));
            return 0;
        }, done, u"Loose");
        HostThreadStart(thread);
        // The handle may be closed before, while or after the thread runs; the repetitions vary
        // this order.
        HostWaitableClose(thread);
        EXPECT_EQ(HostWait(&done, 1, 5000), 0u);
        HostEventReset(done);
    }
    HostWaitableClose(done);
}
