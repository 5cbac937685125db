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

constexpr u32 THREADS = 4, POSTS = 5000;

std::atomic<EvtContext*> s_context;
std::atomic<u32> s_frames, s_ended, s_received;
std::atomic<bool> s_inOrder;

void OnStart(const EvtDispatchInfo&, const void*) {
    EvtSetFrameRate(60);
    s_frames = s_ended = 0;
    EvtSetHandler(EvtTypeDraw, [](const EvtDispatchInfo&, const void*) { ++s_frames; }, 0);
    EvtSetHandler(EvtTypeShutdown, [](const EvtDispatchInfo&, const void*) { ++s_ended; }, 0);
    s_context = EvtGetContext();
}

template <typename Condition>
bool Soon(Condition condition) {
    for (u32 i = 0; i < 10'000 && !condition(); ++i)
        HostSleep(1);
    return condition();
}

}  // namespace

TEST(EvtLive, IdlesWithoutTheProcessorAndQuitsSoon) {
    ExeIoStart();
    EvtRunThread(OnStart, 0, nullptr, nullptr);
    ASSERT_TRUE(Soon([] { return s_frames > 0; }));
    const u32 frames = s_frames, beforeMs = HostClockMs();
    const clock_t before = clock();
    HostSleep(600);
    const u32 drawn = s_frames - frames;
    const f64 busy = f64(clock() - before) / CLOCKS_PER_SEC, seconds = (HostClockMs() - beforeMs) / 1000.0;
    EXPECT_LT(busy, 0.1 * seconds);
    EXPECT_LE(drawn, 60 * seconds + 4);
    EXPECT_TRUE(Soon([=] { return s_frames - frames > 10; }));
    EvtRequestQuit();
    ExeRun();                                       // the end of the last context ends the program
    EXPECT_EQ(s_ended, 1u);
}

TEST(EvtLive, PostsOfManyThreadsKeepTheirOrder) {
    ExeIoStart();
    static u32 next[THREADS];
    s_inOrder = true;
    EvtContextSetup setup;                          // not a main context: it sleeps until it is posted to
    setup.mainProcedure = [](const EvtDispatchInfo&, const void*) {
        EvtSetHandler(EvtTypePosted, [](const EvtDispatchInfo&, const void* data) {
            auto* posted = static_cast<const EvtPosted*>(data);
            u32 number = *static_cast<const u32*>(posted->Data());
            if (next[posted->code]++ != number)
                s_inOrder = false;
            ++s_received;
        }, 0);
    };
    EvtContext* context = EvtContextInit(setup);
    ASSERT_TRUE(EvtScheduleContext(context));
    std::vector<std::thread> threads;
    for (u32 thread = 0; thread < THREADS; ++thread)
        threads.emplace_back([context, thread] {
            for (u32 i = 0; i < POSTS; ++i) {
                EvtPost(context, 1, thread, &i, sizeof i);
                if (i % 1000 == 999)
                    HostSleep(1);                   // let it fall asleep
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_TRUE(Soon([] { return s_received == THREADS * POSTS; })) << s_received;
    EXPECT_TRUE(s_inOrder);
    EvtRequestQuit();
    ExeRun();
}
