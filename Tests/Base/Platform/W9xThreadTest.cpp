#include "Base/Platform/ExeIo.h"
#include "Base/Platform/ExeThread.h"
#include "Base/Platform/ExeTimer.h"
#include "Base/Platform/Prop.h"
#include "Base/Platform/W9xThread.h"
#include "Host/HostClock.h"

#include <atomic>
#include <functional>
#include <gtest/gtest.h>
#include <mutex>

namespace {

struct FunctionJob : ExeJob {
    FunctionJob(const void* owner, std::function<void()> run) : ExeJob(owner), function(std::move(run)) {}
    void Run() override { function(); }
    std::function<void()> function;
};

u32 Queue(const void* owner, std::function<void()> run) {
    return ExeQueueJob(new FunctionJob(owner, std::move(run)));
}

template <typename Condition>
bool Soon(Condition condition) {
    for (u32 i = 0; i < 5000 && !condition(); ++i)
        HostSleep(1);
    return condition();
}

} // namespace

TEST(WorkerPool, JobsOfOneOwnerKeepTheirOrderAndOthersRunBeside) {
    ExeIoStart();
    std::vector<int> order;
    std::atomic<int> inside{0};
    std::atomic<bool> go{false}, otherRan{false};
    u32 last = 0;
    const int first = 0, second = 0;
    for (int i = 0; i < 20; ++i) {
        last = Queue(&first, [&, i] {
            EXPECT_EQ(++inside, 1);
            while (i == 0 && !go)
                HostSleep(1);
            order.push_back(i);
            --inside;
        });
    }
    EXPECT_FALSE(ExeWaitJob(last, 0));
    EXPECT_TRUE(ExeWaitJob(Queue(&second, [&] { otherRan = true; }), 5000));
    EXPECT_TRUE(otherRan);
    EXPECT_FALSE(ExeWaitJob(last, 5));
    go = true;
    EXPECT_TRUE(ExeWaitJob(last, HostForever));
    EXPECT_TRUE(ExeWaitJob(last, 0));
    ASSERT_EQ(order.size(), 20u);
    EXPECT_TRUE(std::is_sorted(order.begin(), order.end()));
}

// While a callback keeps asking to be called again, one worker polls and the other does the jobs.
TEST(WorkerPool, JobsAreDoneWhileACallbackPollsWithoutPause) {
    static std::atomic<u32> calls, inside, overlaps, workers;
    calls = workers = 0;
    const ExePollProc poll = [](u32, u32 worker) -> u32 {
        overlaps += ++inside != 1;
        workers |= worker;
        ++calls;
        --inside;
        return 0;
    };
    const int owner = 0;
    ExePollAdd(poll);
    for (int i = 0; i < 200; ++i)
        ASSERT_TRUE(ExeWaitJob(Queue(&owner, [] {}), 5000)) << i;
    EXPECT_TRUE(Soon([&] { return calls > 100; }));
    ExePollRemove(poll);
    EXPECT_EQ(overlaps, 0u);
    EXPECT_TRUE(workers == 1 || workers == 2) << workers;
}

TEST(WorkerPool, TheSmallestWishDecidesAndAWakeComesAtOnce) {
    static std::atomic<u32> calls;
    calls = 0;
    const ExePollProc soon = [](u32, u32) -> u32 { return ++calls, 20; };
    const ExePollProc never = [](u32, u32) -> u32 { return ExePollIdle; };
    ExePollAdd(never);
    ExePollAdd(soon);
    HostSleep(10);
    // Each of the two workers polls at most every 20 ms.
    const u64 start = HostClockCounter();
    const u32 first = calls;
    EXPECT_TRUE(Soon([&] { return calls >= first + 6; }));
    EXPECT_GE(HostClockCounter() - start, 40'000'000u);
    ExePollRemove(soon);

    static std::atomic<u32> idleCalls;
    const ExePollProc idle = [](u32, u32) -> u32 { return ++idleCalls, ExePollIdle; };
    ExePollAdd(idle);
    EXPECT_TRUE(Soon([] { return idleCalls > 0; }));
    u32 before;
    do {
        before = idleCalls;
        HostSleep(30);
    } while (idleCalls != before);      // ends, because nobody asked for another call
    ExePollWake();
    EXPECT_TRUE(Soon([&] { return idleCalls > before; }));
    ExePollRemove(idle);
    ExePollRemove(never);
    ExePollRemove(never);
}

// The other worker takes the wake and finds that it may not poll.
TEST(WorkerPool, AWakeDuringAPassIsNotLost) {
    static std::atomic<u32> calls;
    calls = 0;
    const ExePollProc proc = [](u32, u32) -> u32 {
        if (++calls == 1) {
            ExePollWake();
            HostSleep(50);
        }
        return ExePollIdle;
    };
    ExePollAdd(proc);
    EXPECT_TRUE(Soon([] { return calls > 1; }));
    ExePollRemove(proc);
}

TEST(ExeThread, IsListedUnderItsCutNameWhileItRuns) {
    static std::u16string listed;
    static std::atomic<bool> go;
    go = false;
    HostWaitable* thread = ExeThreadCreate([](ExeThreadRecord& record) -> u32 {
        while (!go)
            HostSleep(1);
        return record.parameter == &go ? 7 : 0;
    }, &go, u"A name that is too long");
    const u32 running = ExeIoGetCounter(ExeIoThreadsRunning);
    ExeThreadEnum([](std::span<ExeThreadRecord* const> threads) { listed = threads.back()->name; });
    EXPECT_EQ(listed, u"A name that is ");
    go = true;
    HostWait(&thread, 1, HostForever);
    u32 code = 0;
    EXPECT_TRUE(HostThreadExitCode(thread, code));
    EXPECT_EQ(code, 7u);
    HostWaitableClose(thread);
    EXPECT_EQ(ExeIoGetCounter(ExeIoThreadsRunning), running - 1);
}

// Each of these ends its process, by itself and in time.
TEST(PlatformExitDeathTest, QuitIsKeptUntilTheMainThreadSleeps) {
    EXPECT_EXIT({
        ExeIoStart();
        ExeQuit();
        ExeIoStart();
        ExeRun();
        ExeRun();
        std::exit(0);
    }, testing::ExitedWithCode(0), "");
    EXPECT_EXIT({
        ExeRun();       // nothing was started
        ExeWatchdogStart(ExeWatchdogKeyChord, 0);
        std::exit(0);
    }, testing::ExitedWithCode(0), "");
}

TEST(PlatformExitDeathTest, ALibraryThatGivesUpInsideAWorkerEndsTheProgram) {
    EXPECT_EXIT({
        ExeIoStart();
        const int owner = 0;
        ExeWaitJob(Queue(&owner, [] { std::exit(3); }), HostForever);
    }, testing::ExitedWithCode(1), "");
}

TEST(PlatformExitDeathTest, ExitPerformsWhatIsQueuedAndStartsNothingAgain) {
    EXPECT_EXIT({
        ExeIoStart();
        const int owner = 0;
        for (int i = 0; i < 3; ++i)
            Queue(&owner, [] { HostSleep(20); std::fputs("done ", stderr); });
        ExeTimer* timer;
        ExeTimerCreate(timer, [](void*) { return ExeTimerNever; }, ExeTimerNever, nullptr, nullptr);
        ExeTimerDestroy(timer);
        ExeIoShutdown();
        ExeIoStart();
        std::fprintf(stderr, "%u threads", ExeIoGetCounter(ExeIoThreadsRunning));
        std::exit(0);
    }, testing::ExitedWithCode(0), "done done done 0 threads");
}
