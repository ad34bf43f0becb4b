#pragma once

#include <benchmark/benchmark.h>

#include <chrono>
#include <string>

// Figures that have a budget. A run says by itself which of them has missed it: then the budget
// stands in the benchmark's line, too, as "MISSED_" and the figure's name.

inline void ReportFigure(benchmark::State& state, const std::string& figure, double value,
                         double budget, bool is_kept) {
  state.counters[figure] = value;
  if (!is_kept) state.counters["MISSED_" + figure] = budget;
}

inline void ReportAtMost(benchmark::State& state, const std::string& figure, double value,
                         double most) {
  ReportFigure(state, figure, value, most, value <= most);
}

inline void ReportAtLeast(benchmark::State& state, const std::string& figure, double value,
                          double least) {
  ReportFigure(state, figure, value, least, value >= least);
}

// How long an iteration takes at the mean, for whoever calls it right behind the loop.
inline void ReportMeanAtMost(benchmark::State& state, std::chrono::steady_clock::time_point start,
                             double most_ms) {
  const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
  ReportAtMost(state, "mean_ms", time.count() / static_cast<double>(state.iterations()), most_ms);
}
