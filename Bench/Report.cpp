/*
 * Prints benchmark results as one line per run and checks them against a table of goals. The
 * library calls ReportContext once and then ReportRuns as results arrive. For each run, PrintRun
 * converts the times to milliseconds, and PrintGoals compares the time and the counters with the
 * goals that match the name. A time or counter that doesn't exist is -1, which leaves its column
 * blank or its goal unchecked.
 */
#include "Bench/Report.h"

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

namespace {

// The counter of the benchmark must not exceed the maximum. The counter "ms" always exists: it is the benchmark's time.
// `benchmark` is the beginning of a name; a slash at its end means that nothing but arguments may follow.
struct Goal { const char *benchmark, *counter; double maximum; };
// One benchmark can have several entries, and all that match are checked. The slash in
// "RendererModels/" keeps RendererModelsWithoutDrawing out. 1000.0 / 60 is the time of one image
// at 60 per second, about 16.7 ms.
constexpr Goal GOALS[] = {
    {"Decompress/", "ratio", 1},
    {"ImageDecode/", "ratio", 1},
    {"PathRoutesVersusDetour/10000", "ratio", 1},
    {"ArchiveRead", "ratio", 1.5},
    {"FileDownload", "bytes written per byte", 4},
    {"Direct3DSmallDraws", "ratio", 1.2},
    {"Direct3DScaledPresent", "software ratio", 0.7},
    {"RendererModels/", "ratio", 1.2},
    {"RendererInterface", "ratio", 1.3},
    {"FramesAllChanged", "ms", 4},
    {"WorldWalk", "ms", 1000.0 / 60},
    {"WorldWalk", "client ms", 2},
    {"WorldWalk", "maximum / median", 1.8},
    {"NewPlayers", "ms", 16},
    {"NewCharacterModel", "ms", 16},
    {"OpenSkillWindow", "ms", 16},
    {"OpenQuestLog", "ms", 16},
};

// 0.0005 gives "500.0 ns", 0.25 gives "250.0 us" and 12 gives "12.0 ms".
std::string FormatTime(double ms) {
    const double us = ms * 1000;
    char text[32];
    if (us < 1)
        snprintf(text, sizeof text, "%.1f ns", us * 1000);
    else if (us < 1000)
        snprintf(text, sizeof text, "%.1f us", us);
    else
        snprintf(text, sizeof text, "%.1f ms", ms);
    return text;
}

class Reporter : public benchmark::BenchmarkReporter {
public:
    bool ReportContext(const Context&) override {
        if (!getenv("BENCH_MISSED"))
            puts("                                              ours       peer   ratio    goal");
        // With false the library wouldn't run the benchmarks.
        return true;
    }

    void ReportRuns(const std::vector<Run>& runs) override {
        for (const Run& run : runs) {
            // Leaves out the aggregates, such as mean and median, that the library adds for
            // repeated runs.
            if (run.run_type == Run::RT_Iteration)
                PrintRun(run);
        }
        fflush(stdout);
    }

private:
    // Returns -1 if the run doesn't have the counter.
    static double GetCounter(const Run& run, const std::string& name) {
        const auto found = run.counters.find(name);
        return found == run.counters.end() ? -1 : found->second.value;
    }

    static void PrintRun(const Run& run) {
        const std::string& arguments = run.run_name.args;
        // Built from these two parts only, since the run's full name can have suffixes such as
        // "/manual_time".
        const std::string name = run.run_name.function_name + (arguments.empty() ? "" : "/" + arguments);
        const double unitsPerSecond = benchmark::GetTimeUnitMultiplier(run.time_unit);
        // The adjusted time is in the benchmark's own unit: 2500 us / 1,000,000 * 1000 = 2.5 ms.
        double ourMs = run.GetAdjustedRealTime() / unitsPerSecond * 1000, theirMs = -1;
        // Benchmarks that measure the time themselves report it in one of these counters.
        for (const auto& [unit, msPerUnit] : {std::pair{"us", 1e-3}, {"ms", 1.0}}) {
            const double ourTime = GetCounter(run, unit), theirTime = GetCounter(run, std::string("theirs ") + unit);
            if (ourTime >= 0)
                ourMs = ourTime * msPerUnit;
            if (theirTime >= 0)
                theirMs = theirTime * msPerUnit;
        }
        printf("%-38s %11s", name.c_str(), FormatTime(ourMs).c_str());
        if (theirMs < 0)
            printf(" %10s %7s", "", "");
        else
            printf(" %10s %7.2f", FormatTime(theirMs).c_str(), GetCounter(run, "ratio"));

        PrintGoals(run, name, ourMs);
        // Counters without a column of their own follow at the end of the line with their names.
        for (const auto& [key, value] : run.counters) {
            const bool hasColumn =
                key == "ratio" || key == "us" || key == "ms" || key == "theirs us" || key == "theirs ms";
            if (!hasColumn)
                printf("   %s %.4g", key.c_str(), value.value);
        }
        puts("");
    }

    static void PrintGoals(const Run& run, const std::string& name, double ms) {
        std::string goals, missedGoals;
        for (const Goal& goal : GOALS) {
            // The added slash lets a goal that ends with one match a benchmark without arguments:
            // "RendererModels" becomes "RendererModels/".
            if (!(name + "/").starts_with(goal.benchmark))
                continue;
            char text[100];
            if (strcmp(goal.counter, "ratio") == 0)
                snprintf(text, sizeof text, "%.2f", goal.maximum);
            else
                snprintf(text, sizeof text, "%.4g %s", goal.maximum, goal.counter);
            goals += (goals.empty() ? "" : ", ") + std::string(text);
            // The time is passed in because a run needn't have a counter "ms".
            const double value = strcmp(goal.counter, "ms") == 0 ? ms : GetCounter(run, goal.counter);
            if (value <= goal.maximum)                // also if the counter doesn't exist
                continue;
            snprintf(text, sizeof text, "  %s: %.3g %s instead of %.3g\n", name.c_str(), value, goal.counter,
                     goal.maximum);
            missedGoals += text;
        }
        printf(" %7s%s", goals.c_str(), missedGoals.empty() ? "" : " MISSED");
        if (!missedGoals.empty())
            AppendMissedGoals(missedGoals);
    }

    // Appends, so that goals missed by earlier benchmarks stay in the file. Does nothing if the
    // variable isn't set or the file can't be opened.
    static void AppendMissedGoals(const std::string& missedGoals) {
        const char* path = getenv("BENCH_MISSED");
        FILE* file = path ? fopen(path, "a") : nullptr;
        if (file) {
            fputs(missedGoals.c_str(), file);
            fclose(file);
        }
    }
};

}  // namespace

// Initialize takes the library's own options out of the arguments and must come before the run.
void BenchRun(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    Reporter reporter;
    benchmark::RunSpecifiedBenchmarks(&reporter);
}
