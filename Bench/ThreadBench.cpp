#include "Host/HostThread.h"

#include <benchmark/benchmark.h>
#include <condition_variable>
#include <mutex>
#include <thread>

// An event handed to another thread and one handed back: the wake-up that every posted job and notification pays for.

static void HostEventRoundTrip(benchmark::State& state) {
    struct Shared {
        HostWaitable* go = HostEventCreate(false, false);
        HostWaitable* back = HostEventCreate(false, false);
        std::atomic<bool> ends{false};
    } shared;
    HostWaitable* thread = HostThreadCreate([](void* argument) -> u32 {
        auto& shared = *static_cast<Shared*>(argument);
        for (;;) {
            HostWait(&shared.go, 1, HostForever);
            if (shared.ends)
                return 0;
            HostEventSet(shared.back);
        }
    }, &shared, u"Bench");
    HostThreadStart(thread);
    for (auto _ : state) {
        HostEventSet(shared.go);
        HostWait(&shared.back, 1, HostForever);
    }
    shared.ends = true;
    HostEventSet(shared.go);
    HostWait(&thread, 1, HostForever);
    for (HostWaitable* object : {thread, shared.go, shared.back})
        HostWaitableClose(object);
}
BENCHMARK(HostEventRoundTrip)->UseRealTime();

static void ConditionVariableRoundTrip(benchmark::State& state) {
    std::mutex lock;
    std::condition_variable changed;
    bool go = false, back = false, ends = false;
    std::thread thread([&] {
        std::unique_lock locked(lock);
        for (;;) {
            changed.wait(locked, [&] { return go; });
            go = false;
            if (ends)
                return;
            back = true;
            changed.notify_all();
        }
    });
    for (auto _ : state) {
        std::unique_lock locked(lock);
        go = true;
        changed.notify_all();
        changed.wait(locked, [&] { return back; });
        back = false;
    }
    {
        const std::lock_guard locked(lock);
        go = ends = true;
    }
    changed.notify_all();
    thread.join();
}
BENCHMARK(ConditionVariableRoundTrip)->UseRealTime();
