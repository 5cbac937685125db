#include "Bench/Report.h"

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

namespace {

// `counter` is one of the bench's, or "ms" for its time; it shall be at most this.
struct Goal { const char *bench, *counter; double most; };
constexpr Goal GOALS[] = {
    {"Decompress/", "ratio", 1},
    {"ImageDecode/", "ratio", 1},
    {"PathRoutesBesideDetour/10000", "ratio", 1},
    {"ArchiveReads", "ratio", 1.5},
    {"FilesArrive", "written per byte", 4},
    {"Direct3DSmallDraws", "ratio", 1.2},
    {"Direct3DScalesPictures", "of a copy", 0.7},
    {"RendererModels/", "ratio", 1.2},
    {"RendererScreen", "ratio", 1.3},
    {"FramesAfterAChangeToAll", "ms", 4},
    {"WorldWalk", "ms", 1000.0 / 60},
    {"WorldWalk", "own ms", 2},
    {"WorldWalk", "longest, of median", 1.8},
    {"PlayersArrive", "ms", 16},
    {"NewKindOfFigure", "ms", 16},
    {"SkillWindowOpens", "ms", 16},
    {"QuestLogOpens", "ms", 16},
};

std::string TimeText(double ms) {
    char text[32];
    const double us = ms * 1000;
    snprintf(text, sizeof text, us < 1 ? "%.1f ns" : us < 1000 ? "%.1f us" : "%.1f ms",
             us < 1 ? us * 1000 : us < 1000 ? us : ms);
    return text;
}

class Reporter : public benchmark::BenchmarkReporter {
public:
    bool ReportContext(const Context&) override {
        if (!getenv("BENCH_MISSED"))
            puts("                                              ours       peer   ratio    goal");
        return true;
    }

    void ReportRuns(const std::vector<Run>& runs) override {
        for (const Run& run : runs) {
            if (run.run_type == Run::RT_Iteration)
                Report(run);
        }
        fflush(stdout);
    }

private:
    static void Report(const Run& run) {
        const std::string& args = run.run_name.args;
        const std::string name = run.run_name.function_name + (args.empty() ? "" : "/" + args);
        auto counter = [&](const char* which) {
            const auto found = run.counters.find(which);
            return found == run.counters.end() ? -1.0 : found->second.value;
        };
        const double unit = benchmark::GetTimeUnitMultiplier(run.time_unit);          // in a second
        double ours = run.GetAdjustedRealTime() / unit * 1000, theirs = -1;
        for (const auto& [key, factor] : {std::pair{"us", 1e-3}, {"ms", 1.0}}) {
            if (counter(key) >= 0)
                ours = counter(key) * factor;
            if (const double value = counter((std::string("theirs ") + key).c_str()); value >= 0)
                theirs = value * factor;
        }
        printf("%-38s %11s", name.c_str(), TimeText(ours).c_str());
        theirs < 0 ? printf(" %10s %7s", "", "") : printf(" %10s %7.2f", TimeText(theirs).c_str(), counter("ratio"));

        std::string goals, missed;
        for (const Goal& goal : GOALS) {
            if ((name + "/").compare(0, strlen(goal.bench), goal.bench) != 0)
                continue;
            const double value = strcmp(goal.counter, "ms") ? counter(goal.counter) : ours;
            char text[100];
            snprintf(text, sizeof text, strcmp(goal.counter, "ratio") ? "%s%.4g %s" : "%s%.2f",
                     goals.empty() ? "" : ", ", goal.most, goal.counter);
            goals += text;
            if (value <= goal.most)
                continue;
            snprintf(text, sizeof text, "  %s: %.3g %s instead of %.3g\n", name.c_str(), value, goal.counter,
                     goal.most);
            missed += text;
        }
        printf(" %7s%s", goals.c_str(), missed.empty() ? "" : " MISSED");
        for (const auto& [key, value] : run.counters) {
            const bool isShown = key == "ratio" || key == "us" || key == "ms" || key.rfind("theirs ", 0) == 0;
            if (!isShown || key == "theirs error")
                printf("   %s %.4g", key.c_str(), value.value);
        }
        puts("");
        if (const char* path = getenv("BENCH_MISSED"); path && !missed.empty()) {
            if (FILE* file = fopen(path, "a")) {
                fputs(missed.c_str(), file);
                fclose(file);
            }
        }
    }
};

}  // namespace

void BenchRun(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    Reporter reporter;
    benchmark::RunSpecifiedBenchmarks(&reporter);
}
