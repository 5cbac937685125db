#pragma once
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <vector>

inline double BenchMedian(std::vector<double> values) {
    const auto middle = values.begin() + std::ptrdiff_t(values.size() / 2);
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
}

// Measures the client's code (ours) and an alternative (theirs). The two alternate, so that a busy machine slows down
// both. The counters are the medians in microseconds and their ratio.
template <typename Ours, typename Theirs>
void BenchCompare(benchmark::State& state, Ours&& ours, Theirs&& theirs) {
    auto measure = [](auto& function) {
        const auto start = std::chrono::steady_clock::now();
        function();
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    };
    std::vector<double> ourTimes, theirTimes;
    for (auto _ : state) {
        theirTimes.push_back(measure(theirs));
        ourTimes.push_back(measure(ours));
        state.SetIterationTime(ourTimes.back());
    }
    const double ourTime = BenchMedian(ourTimes), theirTime = BenchMedian(theirTimes);
    state.counters["us"] = ourTime * 1e6;
    state.counters["theirs us"] = theirTime * 1e6;
    state.counters["ratio"] = ourTime / theirTime;
}
