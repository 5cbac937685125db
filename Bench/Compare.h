#pragma once
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <vector>

// Times the client's way beside the one that it is measured by. The two take turns, so that a busy machine slows both;
// the counters are the medians in microseconds and their ratio.
template <typename Ours, typename Theirs>
void BenchCompare(benchmark::State& state, Ours&& ours, Theirs&& theirs) {
    auto time = [](auto& what) {
        const auto start = std::chrono::steady_clock::now();
        what();
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    };
    auto median = [](std::vector<double>& values) {
        const auto middle = values.begin() + std::ptrdiff_t(values.size() / 2);
        std::nth_element(values.begin(), middle, values.end());
        return *middle;
    };
    std::vector<double> our, their;
    for (auto _ : state) {
        their.push_back(time(theirs));
        our.push_back(time(ours));
        state.SetIterationTime(our.back());
    }
    state.counters["us"] = median(our) * 1e6;
    state.counters["theirs us"] = median(their) * 1e6;
    state.counters["ratio"] = median(our) / median(their);
}
