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

// The character takes the same walk through the meadow each time, with the practice servers and the whole interface.
// Frames are drawn as fast as possible.

namespace {

constexpr u32 FRAME_MS = 16, FRAME_COUNT = 600;   // of the client's clock: ten seconds of walking

double GetTimeMs(clockid_t clock) {
    timespec time;
    clock_gettime(clock, &time);
    return double(time.tv_sec) * 1e3 + double(time.tv_nsec) * 1e-6;
}

double SortAndGetMedian(std::vector<double>& values) {
    std::sort(values.begin(), values.end());
    return values[values.size() / 2];
}

void WorldWalk(benchmark::State& state) {
    Player player;
    player.EnterWorld();
    player.SaveScreenshot("World-start");                // when everything has loaded
    RecordDrawing(false);
    StageEnableRendering(true);
    Stage& window = player.net.Window();

    // These keys together make the character run in circles around the houses.
    constexpr u32 forward = EvtKeyA + 'W' - 'A', left = EvtKeyA;
    window.KeyDown(forward);
    window.KeyDown(left);
    std::vector<double> frameTimes, clientTimes, processorTimes;
    for (auto _ : state) {
        for (u32 frame = 0; frame < FRAME_COUNT; ++frame) {
            // In every eighth frame, the draws do nothing, so that only the client's own code is measured.
            const bool isDrawn = frame % 8 != 7;
            if (!isDrawn)
                HostD3dFail("DrawIndexedPrimitive", HRESULT(1), GrPerfGet(GR_PERF_DRAW_CALLS, GR_PERF_LAST_FRAME));
            StageMoveClock(FRAME_MS);
            const double frameStart = GetTimeMs(CLOCK_MONOTONIC), threadStart = GetTimeMs(CLOCK_THREAD_CPUTIME_ID),
                         processStart = GetTimeMs(CLOCK_PROCESS_CPUTIME_ID);
            window.Run(0);
            if (!isDrawn)
                clientTimes.push_back(GetTimeMs(CLOCK_THREAD_CPUTIME_ID) - threadStart);
            gl.Finish();
            if (isDrawn) {
                frameTimes.push_back(GetTimeMs(CLOCK_MONOTONIC) - frameStart);
                processorTimes.push_back(GetTimeMs(CLOCK_PROCESS_CPUTIME_ID) - processStart);
            }
        }
    }
    StageSaveNextFrame(window, "World-end");
    window.KeyUp(forward);
    window.KeyUp(left);
    const double frameTime = SortAndGetMedian(frameTimes), processorTime = SortAndGetMedian(processorTimes);
    state.counters["ms"] = frameTime;
    state.counters["frames/s"] = 1000 / frameTime;
    state.counters["client ms"] = SortAndGetMedian(clientTimes);
    state.counters["processor ms"] = processorTime;    // of all threads; on a busy machine, the better measure
    state.counters["maximum / median"] = processorTimes.back() / processorTime;
}
BENCHMARK(WorldWalk)->Iterations(1)->Unit(benchmark::kMillisecond);

struct FailurePrinter : testing::EmptyTestEventListener {
    void OnTestPartResult(const testing::TestPartResult& result) override {
        if (result.failed())
            fprintf(stderr, "%s\n", result.message());
    }
};

int    s_argc;
char** s_argv;

}  // namespace

// `Player` is written for tests and contains expectations, so the benchmarks run inside a test.
TEST(Bench, Run) { BenchRun(s_argc, s_argv); }

int main(int argc, char** argv) {
    HostMainRunTask(argc, argv);
    s_argc = argc;
    s_argv = argv;
    int argumentCount = 1;                            // without options, which are for the benchmarks
    testing::InitGoogleTest(&argumentCount, argv);
    auto& listeners = testing::UnitTest::GetInstance()->listeners();
    delete listeners.Release(listeners.default_result_printer());
    listeners.Append(new FailurePrinter);
    return RUN_ALL_TESTS();
}
