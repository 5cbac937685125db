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

// The same walk through the meadow each time, with practice servers, interface and all, as fast as frames can be drawn.

namespace {

constexpr u32 FRAME_MS = 16, FRAMES = 600;        // of the client's clock: ten seconds of walking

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
    player.EnterWorld();
    player.SaveScreenshot("World-start");                // when all has loaded
    RecordDrawing(false);
    StageEnableRendering(true);
    Stage& window = player.net.Window();

    // Forward and to the left at once: in circles around the houses
    constexpr u32 forward = EvtKeyA + 'W' - 'A', LEFT = EvtKeyA;
    window.KeyDown(forward);
    window.KeyDown(LEFT);
    std::vector<double> times, own, all;
    for (auto _ : state) {
        for (u32 frame = 0; frame < FRAMES; ++frame) {
            // Every eighth frame goes as far as the device, which draws nothing: what is left is the client's own time.
            const bool isOwn = frame % 8 == 7;
            if (isOwn)
                HostD3dFail("DrawIndexedPrimitive", HRESULT(1), GrPerfGet(GR_PERF_DRAW_CALLS, GR_PERF_LAST_FRAME));
            StageMoveClock(FRAME_MS);
            const double start = Now(CLOCK_MONOTONIC), processor = Now(CLOCK_THREAD_CPUTIME_ID),
                         threads = Now(CLOCK_PROCESS_CPUTIME_ID);
            window.Run(0);
            if (isOwn)
                own.push_back(Now(CLOCK_THREAD_CPUTIME_ID) - processor);
            gl.Finish();
            if (!isOwn) {
                times.push_back(Now(CLOCK_MONOTONIC) - start);
                all.push_back(Now(CLOCK_PROCESS_CPUTIME_ID) - threads);
            }
        }
    }
    StageSaveNextFrame(window, "World-end");
    window.KeyUp(forward);
    window.KeyUp(LEFT);
    const double median = Median(times), work = Median(all);
    state.counters["ms"] = median;
    state.counters["frames/s"] = 1000 / median;
    state.counters["own ms"] = Median(own);
    state.counters["all processors ms"] = work;                   // says more than the time on a busy machine
    state.counters["longest, of median"] = all.back() / work;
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
