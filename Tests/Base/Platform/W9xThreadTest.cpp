/*
 * The tests cover the worker pool with its jobs and poll callbacks, the list of running threads,
 * and the end of the process. Jobs are queued through FunctionJob and awaited by the key that
 * Queue returns. Poll and thread callbacks are plain function pointers, so they can't capture
 * anything and share static variables with the tests, which reset them where a start value
 * matters. Tests that end the process run in a child process.
 */
#include "Base/Platform/ExeIo.h"
#include "Base/Platform/ExeThread.h"
#include "Base/Platform/ExeTimer.h"
#include "Base/Platform/Prop.h"
#include "Base/Platform/W9xThread.h"
#include "Host/HostClock.h"

#include <algorithm>
#include <atomic>
#include <functional>
#include <gtest/gtest.h>
#include <mutex>

namespace {

struct FunctionJob : ExeJob {
    FunctionJob(const void* owner, std::function<void()> callback) : ExeJob(owner), function(std::move(callback)) {}
    void Run() override { function(); }
    std::function<void()> function;
};

// The owner is only an address that groups jobs. The new job is handed over to ExeQueueJob and
// isn't touched here again.
u32 Queue(const void* owner, std::function<void()> callback) {
    return ExeQueueJob(new FunctionJob(owner, std::move(callback)));
}

// The limit of 5000 sleeps turns a condition that doesn't come true into a failed test instead of
// a hang. The condition is evaluated once more at the end, so it must tolerate repeated calls.
template <typename Condition>
bool WaitUntil(Condition condition) {
    for (u32 i = 0; i < 5000 && !condition(); ++i)
        HostSleep(1);
    return condition();
}

} // namespace

TEST(WorkerPool, RunsJobsInOrderPerOwnerAndOwnersInParallel) {
    ExeIoStart();
    std::vector<int> order;
    std::atomic<int> runningCount{0};
    std::atomic<bool> canContinue{false}, hasOtherRun{false};
    u32 lastKey = 0;
    // Both values are 0, but the addresses differ, and these make them two owners.
    const int firstOwner = 0, secondOwner = 0;
    for (int i = 0; i < 20; ++i) {
        // The jobs refer to local variables, so the test must wait for the last key before it
        // returns. The vector needs no lock as long as jobs of one owner don't overlap, which
        // runningCount checks.
        lastKey = Queue(&firstOwner, [&, i] {
            EXPECT_EQ(++runningCount, 1);
            // Job 0 holds up its owner until canContinue is set. The job of the other owner has to
            // finish in the meantime, which takes a second worker.
            while (i == 0 && !canContinue)
                HostSleep(1);
            order.push_back(i);
            --runningCount;
        });
    }
    EXPECT_FALSE(ExeWaitJob(lastKey, 0));
    EXPECT_TRUE(ExeWaitJob(Queue(&secondOwner, [&] { hasOtherRun = true; }), 5000));
    EXPECT_TRUE(hasOtherRun);
    EXPECT_FALSE(ExeWaitJob(lastKey, 5));
    canContinue = true;
    EXPECT_TRUE(ExeWaitJob(lastKey, HostForever));
    // A key that has already been waited for still counts as finished.
    EXPECT_TRUE(ExeWaitJob(lastKey, 0));
    ASSERT_EQ(order.size(), 20u);
    EXPECT_TRUE(std::is_sorted(order.begin(), order.end()));
}

// While a callback asks to be called again immediately, one worker polls and the other one runs the jobs.
TEST(WorkerPool, RunsJobsWhileCallbackPollsContinuously) {
    static std::atomic<u32> callCount, runningCount, overlapCount, workers;
    callCount = workers = 0;
    const ExePollProc poll = [](u32, u32 worker) -> u32 {
        // A count other than 1 after the increment means that another call is still running.
        overlapCount += ++runningCount != 1;
        workers |= worker;
        ++callCount;
        --runningCount;
        return 0;
    };
    const int owner = 0;
    ExePollAdd(poll);
    for (int i = 0; i < 200; ++i)
        ASSERT_TRUE(ExeWaitJob(Queue(&owner, [] {}), 5000)) << i;
    EXPECT_TRUE(WaitUntil([&] { return callCount > 100; }));
    ExePollRemove(poll);
    EXPECT_EQ(overlapCount, 0u);
    // Each worker passes its own bit. A value of 3 would mean that both have polled.
    EXPECT_TRUE(workers == 1 || workers == 2) << workers;
}

TEST(WorkerPool, PollsAfterShortestDelayAndWhenWoken) {
    static std::atomic<u32> callCount;
    callCount = 0;
    // The shortest requested delay counts, so pollNever must not hold this callback back.
    const ExePollProc pollEvery20Ms = [](u32, u32) -> u32 { return ++callCount, 20; };
    const ExePollProc pollNever = [](u32, u32) -> u32 { return ExePollIdle; };
    ExePollAdd(pollNever);
    ExePollAdd(pollEvery20Ms);
    HostSleep(10);
    // Each of the two workers polls at most every 20 ms.
    const u64 start = HostClockCounter();
    const u32 initialCount = callCount;
    EXPECT_TRUE(WaitUntil([&] { return callCount >= initialCount + 6; }));
    // Of six calls by two workers, at least three come from the same one. Three calls enclose two
    // delays of 20 ms, which makes 40 ms, or 40,000,000 ns on this clock.
    EXPECT_GE(HostClockCounter() - start, 40'000'000u);
    ExePollRemove(pollEvery20Ms);

    static std::atomic<u32> wokenCount;
    const ExePollProc pollWhenWoken = [](u32, u32) -> u32 { return ++wokenCount, ExePollIdle; };
    ExePollAdd(pollWhenWoken);
    EXPECT_TRUE(WaitUntil([] { return wokenCount > 0; }));
    // Calls caused by adding the callback may still be arriving. Only when the count stays the
    // same for a whole sleep can a later increase be put down to ExePollWake.
    u32 previousCount;
    do {
        previousCount = wokenCount;
        HostSleep(30);
    } while (wokenCount != previousCount);      // ends, because no callback asks for another call
    ExePollWake();
    EXPECT_TRUE(WaitUntil([&] { return wokenCount > previousCount; }));
    ExePollRemove(pollWhenWoken);
    ExePollRemove(pollNever);
    // Removing a callback that is no longer registered must be accepted.
    ExePollRemove(pollNever);
}

// The first poll wakes the pool while it is still running. The other worker gets the wake, but can't poll at the same
// time, so another poll has to follow.
TEST(WorkerPool, WakeDuringPollPassIsNotLost) {
    static std::atomic<u32> calls;
    calls = 0;
    const ExePollProc proc = [](u32, u32) -> u32 {
        if (++calls == 1) {
            ExePollWake();
            // The sleep keeps this pass running long enough for the other worker to react to the
            // wake. As the callback then returns ExePollIdle, it doesn't ask for the second call
            // itself.
            HostSleep(50);
        }
        return ExePollIdle;
    };
    ExePollAdd(proc);
    EXPECT_TRUE(WaitUntil([] { return calls > 1; }));
    ExePollRemove(proc);
}

TEST(ExeThread, RunningThreadIsListedWithTruncatedName) {
    static std::u16string listedName;
    static std::atomic<bool> canExit;
    canExit = false;
    HostWaitable* thread = ExeThreadCreate([](ExeThreadRecord& record) -> u32 {
        while (!canExit)
            HostSleep(1);
        return record.parameter == &canExit ? 7 : 0;
    }, &canExit, u"A name that is too long");
    // This is read while the thread is still held by canExit, so it is included in the count.
    // After its exit the count must be lower by one.
    const u32 running = ExeIoGetCounter(ExeIoThreadsRunning);
    ExeThreadEnum([](std::span<ExeThreadRecord* const> threads) { listedName = threads.back()->name; });
    // The name is cut to 15 characters, the last of which is the space after "is".
    EXPECT_EQ(listedName, u"A name that is ");
    canExit = true;
    HostWait(&thread, 1, HostForever);
    u32 code = 0;
    EXPECT_TRUE(HostThreadExitCode(thread, code));
    EXPECT_EQ(code, 7u);
    HostWaitableClose(thread);
    EXPECT_EQ(ExeIoGetCounter(ExeIoThreadsRunning), running - 1);
}

// Each of these tests must end its process without help, and in time.
TEST(PlatformExitDeathTest, QuitBeforeRunTakesEffect) {
    // ExeQuit comes before ExeRun, so the request has to be remembered. Both calls of ExeRun must
    // return, or exit(0) isn't reached.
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

TEST(PlatformExitDeathTest, ExitCallOnWorkerEndsProgram) {
    // The code is 1 and not the 3 that the job passes, so an exit on a worker is treated as an
    // error. The endless wait leaves the job as the only way out.
    EXPECT_EXIT({
        ExeIoStart();
        const int owner = 0;
        ExeWaitJob(Queue(&owner, [] { std::exit(3); }), HostForever);
    }, testing::ExitedWithCode(1), "");
}

TEST(PlatformExitDeathTest, ShutdownRunsQueuedJobsAndStartsNoThreads) {
    // The text shows the order: the shutdown lets all three jobs finish before it returns, and the
    // ExeIoStart after it leaves the number of threads at 0.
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
