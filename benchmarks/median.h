#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <vector>

// Of how long the action takes. On a busy machine that says more than the mean.
template <class Action>
void ReportMedian(benchmark::State& state, Action action) {
  using Milliseconds = std::chrono::duration<double, std::milli>;
  std::vector<double> milliseconds;
  for (auto _ : state) {
    const auto start = std::chrono::steady_clock::now();
    action();
    milliseconds.push_back(Milliseconds(std::chrono::steady_clock::now() - start).count());
  }
  std::ranges::sort(milliseconds);
  state.counters["median_ms"] = milliseconds[milliseconds.size() / 2];
}
