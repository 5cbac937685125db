#include "Bench/Report.h"
#include "Engine/Graphics/GrPerf.h"
#include "Host/Direct3D/GlApi.h"
#include "Host/Direct3D/HostD3d.h"
#include "Host/HostMain.h"
#include "Tests/Stage/Watcher.h"
#include "Tests/Ui/Player.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <ctime>
#include <sys/resource.h>
#include <cstdlib>

// The same walk through the meadow each time, with practice servers, interface and all, as fast as frames can be drawn.

namespace {

constexpr u32 FRAME_MS = 16, FRAMES = 9000;        // of the client's clock: ten seconds of walking

double Now(clockid_t clock) {
    timespec time;
    clock_gettime(clock, &time);
    return double(time.tv_sec) * 1e3 + double(time.tv_nsec) * 1e-6;
}

double Median(std::vector<double>& values) {
    std::sort(values.begin(), values.end());
    return values[values.size() / 2];
}

void WorldWalk(benchmark::State& state) {
    Player player;
    player.EntersWorld();
    player.Picture("World-start");                // when all has loaded
    RecordDrawing(false);
    StageMakesPixels(true);
    Stage& window = player.net.Window();

    // Forward and to the left at once: in circles around the houses
    constexpr u32 FORWARD = EvtKeyA + 'W' - 'A', LEFT = EvtKeyA;
    window.KeyDown(FORWARD);
    window.KeyDown(LEFT);
    std::vector<double> times, own, all;
    struct Rec { double ms, cpu, thread; long faults, inv; u32 frame; bool own; };
    std::vector<Rec> recs;
    for (auto _ : state) {
        for (u32 frame = 0; frame < FRAMES; ++frame) {
            // Every eighth frame goes as far as the device, which draws nothing: what is left is the client's own time.
            const bool isOwn = frame % 8 == 7;
            if (isOwn)
                HostD3dFail("DrawIndexedPrimitive", HRESULT(1), GrPerfGet(GR_PERF_DRAW_CALLS, GR_PERF_LAST_FRAME));
            const double start = Now(CLOCK_MONOTONIC), processor = Now(CLOCK_THREAD_CPUTIME_ID),
                         threads = Now(CLOCK_PROCESS_CPUTIME_ID);
            rusage before, after; getrusage(RUSAGE_SELF, &before);
            window.Run(FRAME_MS);
            if (isOwn)
                own.push_back(Now(CLOCK_THREAD_CPUTIME_ID) - processor);
            gl.Finish();
            getrusage(RUSAGE_SELF, &after);
            recs.push_back({Now(CLOCK_MONOTONIC) - start, Now(CLOCK_PROCESS_CPUTIME_ID) - threads, Now(CLOCK_THREAD_CPUTIME_ID) - processor, after.ru_minflt - before.ru_minflt, after.ru_nivcsw-before.ru_nivcsw, frame, isOwn});
            if (!isOwn) {
                times.push_back(Now(CLOCK_MONOTONIC) - start);
                all.push_back(Now(CLOCK_PROCESS_CPUTIME_ID) - threads);
            }
        }
    }
    for (int key = 0; key < 3; ++key) {
        std::sort(recs.begin(), recs.end(), [&](const Rec& a, const Rec& b) { return key == 0 ? a.cpu > b.cpu : key == 1 ? a.thread > b.thread : a.ms > b.ms; });
        fprintf(stderr, "by %s; median %f %f %f\n", key == 0 ? "cpu" : key == 1 ? "thread" : "ms", recs[recs.size()/2].ms, recs[recs.size()/2].cpu, recs[recs.size()/2].thread);
        for (int i = 0; i < 15; ++i) { auto& r = recs[i]; fprintf(stderr, "%6u own%d ms %7.2f cpu %7.2f thread %6.2f faults %ld inv %ld\n", r.frame, r.own, r.ms, r.cpu, r.thread, r.faults, r.inv); }
    }
    StageSnapshot(window, "World-end");
    window.KeyUp(FORWARD);
    window.KeyUp(LEFT);
    const double median = Median(times);
    state.counters["ms"] = median;
    state.counters["frames/s"] = 1000 / median;
    state.counters["own ms"] = Median(own);
    state.counters["all processors ms"] = Median(all);            // says more than the time on a busy machine
    state.counters["longest ms"] = times.back();
    state.counters["longest, of median"] = times.back() / median;
}
BENCHMARK(WorldWalk)->Iterations(1)->Unit(benchmark::kMillisecond);

struct Failures : testing::EmptyTestEventListener {
    void OnTestPartResult(const testing::TestPartResult& result) override {
        if (result.failed())
            fprintf(stderr, "%s\n", result.message());
    }
};

int    s_argc;
char** s_argv;

}  // namespace

// The player is one of the tests', so the bench runs as a test.
TEST(Bench, Run) { BenchRun(s_argc, s_argv); }

int main(int argc, char** argv) {
    HostMainRunTask(argc, argv);
    s_argc = argc;
    s_argv = argv;
    int none = 1;
    testing::InitGoogleTest(&none, argv);
    auto& listeners = testing::UnitTest::GetInstance()->listeners();
    delete listeners.Release(listeners.default_result_printer());
    listeners.Append(new Failures);
    return RUN_ALL_TESTS();
}
