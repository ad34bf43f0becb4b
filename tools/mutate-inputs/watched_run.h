#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "tools/mutate-inputs/input_kind.h"

struct RunPlan {
  uint64_t seed = 1;
  uint64_t first = 0;  // number of an input
  uint64_t count = 100'000;
  std::string save_path;  // where the last input goes; empty for nowhere
};

struct RunResult {
  uint64_t finds = 0;
  std::array<uint64_t, 3> reached{};  // inputs by Depth
  uint64_t largest_growth = 0;        // bytes that one input had allocated at a time
  double slowest = 0;                 // seconds for one input
  double duration = 0;                // seconds
};

// Feeds the inputs to a reader in a child process. A crash, a hang and a far too large allocation
// end the child after a trace on stderr; a line there says how to repeat it, and a new child goes
// on behind that input. Gives up after ten of them.
RunResult RunWatched(const InputKind& kind, const RunPlan& plan);
