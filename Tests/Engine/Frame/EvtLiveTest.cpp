/*
 * Bounds and waits for the results of event contexts instead of fixing them exactly, since timing
 * differs from run to run. Each test calls ExeIoStart, gets a context going and watches it through
 * atomics that its handlers change. Each then asks for the end with EvtRequestQuit before it calls
 * ExeRun. One test measures a context that draws frames, the other has several threads post
 * numbered events to one context.
 */
#include "Base/Platform/ExeIo.h"
#include "Engine/Frame/Evt.h"
#include "Host/HostClock.h"
#include "Host/HostThread.h"

#include <gtest/gtest.h>

#include <atomic>
#include <ctime>
#include <thread>

// Contexts on the real worker pool and the real clock.

namespace {

constexpr u32 THREAD_COUNT = 4, POSTS_PER_THREAD = 5000;

std::atomic<EvtContext*> s_context;
std::atomic<u32> s_frameCount, s_shutdownCount, s_receivedCount;
std::atomic<bool> s_isInOrder;

void OnStart(const EvtDispatchInfo&, const void*) {
    EvtSetFrameRate(60);
    s_frameCount = s_shutdownCount = 0;
    EvtSetHandler(EvtTypeDraw, [](const EvtDispatchInfo&, const void*) { ++s_frameCount; }, 0);
    EvtSetHandler(EvtTypeShutdown, [](const EvtDispatchInfo&, const void*) { ++s_shutdownCount; }, 0);
    s_context = EvtGetContext();
}

template <typename Condition>
bool WaitUntil(Condition condition) {
    // At least about ten seconds pass before this gives up. The condition is tested once more at
    // the end, so success during the last sleep still counts.
    for (u32 i = 0; i < 10'000 && !condition(); ++i)
        HostSleep(1);
    return condition();
}

}  // namespace

TEST(EvtLive, UsesLittleProcessorTimeAndQuitsOnRequest) {
    ExeIoStart();
    EvtRunThread(OnStart, 0, nullptr, nullptr);
    // Waiting for the first frame keeps the cost of starting out of the measurement.
    ASSERT_TRUE(WaitUntil([] { return s_frameCount > 0; }));
    const u32 startFrameCount = s_frameCount, startMs = HostClockMs();
    const clock_t startClock = clock();
    HostSleep(600);
    const u32 drawnFrames = s_frameCount - startFrameCount;
    const f64 processorSeconds = f64(clock() - startClock) / CLOCKS_PER_SEC;
    // The limits use the time that really passed, because a sleep of 600 ms can take longer.
    const f64 seconds = (HostClockMs() - startMs) / 1000.0;
    EXPECT_LT(processorSeconds, 0.1 * seconds);
    // For 0.6 seconds this allows 36 frames and 4 more as slack.
    EXPECT_LE(drawnFrames, 60 * seconds + 4);
    // The lower bound may take longer than the measured time, so a busy machine doesn't fail it.
    EXPECT_TRUE(WaitUntil([=] { return s_frameCount - startFrameCount > 10; }));
    EvtRequestQuit();
    ExeRun();                                       // returns when the last context has ended
    EXPECT_EQ(s_shutdownCount, 1u);
}

TEST(EvtLive, PostsFromEachThreadArriveInOrder) {
    ExeIoStart();
    static u32 next[THREAD_COUNT];
    s_isInOrder = true;
    EvtContextSetup setup;                          // not a main context, so it sleeps until something is posted
    setup.mainProcedure = [](const EvtDispatchInfo&, const void*) {
        EvtSetHandler(EvtTypePosted, [](const EvtDispatchInfo&, const void* data) {
            auto* posted = static_cast<const EvtPosted*>(data);
            u32 number = *static_cast<const u32*>(posted->Data());
            // The code is the number of the posting thread, so order is checked per thread. After
            // a lost event, the later ones of that thread mismatch too.
            if (next[posted->code]++ != number)
                s_isInOrder = false;
            ++s_receivedCount;
        }, 0);
    };
    EvtContext* context = EvtContextInit(setup);
    ASSERT_TRUE(EvtScheduleContext(context));
    std::vector<std::thread> threads;
    for (u32 thread = 0; thread < THREAD_COUNT; ++thread)
        threads.emplace_back([context, thread] {
            for (u32 i = 0; i < POSTS_PER_THREAD; ++i) {
                // The loop changes i right after this call, so the numbers match only if the post
                // has its own copy.
                EvtPost(context, 1, thread, &i, sizeof i);
                if (i % 1000 == 999)
                    HostSleep(1);                   // let the context fall asleep
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_TRUE(WaitUntil([] { return s_receivedCount == THREAD_COUNT * POSTS_PER_THREAD; })) << s_receivedCount;
    EXPECT_TRUE(s_isInOrder);
    EvtRequestQuit();
    ExeRun();
}
