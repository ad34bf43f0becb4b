// The calibration with the three-marker wand, on one core, from takes of 1,000 accepted groups with
// 0.1 px of noise and lenses that are up to 2 % off. Times are the processor's.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdio>
#include <functional>
#include <numbers>
#include <random>
#include <vector>

#include "benchmarks/budget.h"
#include "benchmarks/process_usage.h"
#include "workstation/calibration-modules/testing/live_rig.h"
#include "workstation/calibration-modules/testing/wand_truth.h"

namespace {

constexpr int kTakes = 10;
constexpr int kWholeTakes = 50;
constexpr int kFrames = 3000;

// Sorts its own copy. Four values give the mean of those at 2 and 1, five take the one at 2 twice.
// There must be at least one value.
double Median(std::vector<double> values) {
  std::ranges::sort(values);
  return (values[values.size() / 2] + values[(values.size() - 1) / 2]) / 2;
}

// First, because it reads the whole program's peak of memory.
void Wanding(benchmark::State& state) {
  // 14,400 groups, so the budget of 0.3 ms allows 4.32 s for all of them.
  constexpr int kGroups = 2 * 60 * 120;
  for (auto _ : state) {
    LiveRig live(WandRig::Ring(24, 1));
    SharedWandSettings settings;
    CWandCalibrationEngine engine(settings);
    double seconds = 0;
    for (int group = 0; group < kGroups; ++group) {
      const LiveRig::Frames frames = live.NextFrames();
      // Started after the group has been made, so the cost of simulating the cameras stays out of
      // the sum and only AddFrames is counted.
      const cPrecisionTimeBase stopwatch;
      engine.AddFrames(0, static_cast<int>(frames.size()), frames.data(), live.GetTime());
      seconds += stopwatch.Elapsed();
    }
    state.SetIterationTime(seconds);
    ReportAtMost(state, "ms_per_group", 1000 * seconds / kGroups, 0.3);
    ReportAtMost(state, "peak_MB", PeakMegabytes(), 100);
  }
}
BENCHMARK(Wanding)->Iterations(1)->UseManualTime()->Unit(benchmark::kSecond);

// Arg: cameras.
void ReadyToApply(benchmark::State& state) {
  const int cameras = static_cast<int>(state.range(0));
  std::vector<double> times;
  int ready = 0;
  for (auto _ : state) {
    // The list of times grows by one with each take, so the seeds run from 1 to 10, the same for 8
    // and for 24 cameras.
    LiveRig live(WandRig::Ring(cameras, static_cast<unsigned>(times.size() + 1)));
    SharedWandSettings settings;
    const auto clock = std::make_shared<TestWandClock>(cameras);
    CWandCalibrationEngine engine(settings, clock);
    live.Wand(engine, kFrames);
    // Ignores the sweep and asks the display, so the time runs to the state in which an operator
    // could apply the result. It holds the engine by reference and is set only after the wanding,
    // so the solver is the first to work with it.
    clock->ends = [&](const WandSweep&) { return engine.GetDisplay().IsReadyToApply(); };
    const double start = ProcessorSeconds();
    RunWandSolver(engine);
    // emplace_back returns the new element, so the benchmark and the list get the same figure.
    state.SetIterationTime(times.emplace_back(ProcessorSeconds() - start));
    // Counted apart from the times: a take that ended without being ready still enters the median
    // and the longest.
    ready += engine.GetDisplay().IsReadyToApply();
  }
  state.counters["ready"] = ready;
  state.counters["median_s"] = Median(times);
  ReportAtMost(state, "longest_s", std::ranges::max(times), cameras <= 8 ? 2 : 12);
}
BENCHMARK(ReadyToApply)
    ->Arg(8)
    ->Arg(24)
    ->Iterations(kTakes)
    ->UseManualTime()
    ->Unit(benchmark::kSecond);

// So many percent of the blobs lie 3 px off, in any direction.
std::function<void(C2DPointSetArray&)> HideMarkersHalf(int64_t percent, unsigned seed) {
  // The lambda is mutable because its generator moves on from call to call; the same seed gives
  // the same hidden markers over a whole take.
  return [percent, random = std::mt19937(seed)](C2DPointSetArray& instant) mutable {
    for (int slot = 0; slot < instant.GetCount(); ++slot) {
      if (instant.GetAt(slot) == nullptr) continue;
      // The points are moved in a copy that then replaces the set in its slot, so whoever else
      // holds the old set doesn't see them change.
      auto set = std::make_unique<CS2DPointSet>(*instant.GetAt(slot));
      for (s2DPoint& point : set->points) {
        // The draw lies between 0 and 99: at 1 percent only a 0 moves the point, at 0 percent none
        // does.
        if (static_cast<int>(random() % 100) >= percent) continue;
        const auto angle = static_cast<float>(random() % 360) * std::numbers::pi_v<float> / 180;
        point.x += 3 * std::cos(angle);
        point.y += 3 * std::sin(angle);
      }
      instant.SetAt(slot, std::move(set));
    }
  };
}

// Args: percent of the cameras' frames that are missing from the groups after the first; the width
// of the volume in centimetres, of which 240 is that of the wand scenes; percent of half-hidden
// markers.
void WholeTake(benchmark::State& state) {
  // Each take is wanded in full, solved to the solver's own end and then compared with the rig
  // that made it. Only the solving is timed.
  constexpr int kCameras = 8;
  std::vector<double> times, centres;
  int good = 0, sure = 0;
  std::puts("seed  seconds  sweeps  mean px  wand mm  fresh mm  expected  centre mm  scale");
  for (auto _ : state) {
    const auto seed = static_cast<unsigned>(times.size() + 1);
    LiveRig live(WandRig::Ring(kCameras, seed));
    // 300 cm stretch the reach by 300 / 240 = 1.25. This and the retouching are set before the
    // first frame, so they hold for the whole take.
    live.rig.reach = live.rig.reach * (static_cast<double>(state.range(1)) / 240);
    live.retouch = HideMarkersHalf(state.range(2), seed);
    SharedWandSettings settings;
    const auto clock = std::make_shared<TestWandClock>(kCameras);
    CWandCalibrationEngine engine(settings, clock);
    // These three groups are complete, because frames are dropped only from the ones that follow.
    // The two calls together make up kFrames.
    live.Wand(engine, 3);
    std::mt19937 loss(seed);
    live.tamper = [&](LiveRig::Frames& frames) {
      // Each frame is drawn for separately: at 10 percent a group of 8 loses 0.8 frames on
      // average, but it may lose none or several.
      std::erase_if(frames, [&](auto) { return static_cast<int>(loss() % 100) < state.range(0); });
    };
    live.Wand(engine, kFrames - 3);
    const double start = ProcessorSeconds();
    RunWandSolver(engine);
    state.SetIterationTime(times.emplace_back(ProcessorSeconds() - start));

    const CWandDisplayStore result = engine.GetDisplay();
    const WandTruthErrors errors = CompareWithTruth(live.rig, result);
    centres.push_back(errors.worst_centre);
    // All the limits must hold at once, the engine's own figures as well as those against the
    // truth. The scale may be off by 0.15 percent, which is 1.5 mm in a metre.
    good += result.meanError <= 0.14 && result.meanWandErrorMm <= 0.6 && errors.fresh_points <= 2 &&
            std::abs(errors.scale - 1) <= 0.0015;
    // What the engine itself expects its error to be, counted whether or not the take was good.
    sure += result.pointErrorMm < 1;
    std::printf("%4u %8.2f %7d %8.3f %8.3f %9.2f %9.2f %10.1f %8.5f\n", seed, times.back(),
                clock->sweeps.load(), result.meanError, result.meanWandErrorMm, errors.fresh_points,
                result.pointErrorMm, errors.worst_centre, errors.scale);
  }
  // Takes of 50 that must be good. The tests go from the hardest case down, so hidden markers
  // decide before the width does; missing frames have no allowance of their own and need 49.
  const int least_good = state.range(2) > 0 ? 45 : state.range(1) > 240 ? 47 : 49;
  ReportAtLeast(state, "within_limits", good, least_good);
  ReportAtLeast(state, "sure", sure, kWholeTakes);  // of points within 1 mm
  ReportAtMost(state, "median_s", Median(times), 15);
  ReportAtMost(state, "median_centre_mm", Median(centres), 35);
}
// The first line is the plain case, and each of the others changes one thing about it.
BENCHMARK(WholeTake)
    ->Args({0, 240, 0})
    ->Args({10, 240, 0})
    ->Args({0, 300, 0})
    ->Args({0, 240, 1})
    ->Iterations(kWholeTakes)
    ->UseManualTime()
    ->Unit(benchmark::kSecond);

}  // namespace

BENCHMARK_MAIN();
