#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <vector>

// The calibration's only source of random numbers: uniform doubles in [0, 1). The same seed gives
// the same numbers on every machine.
class UniformRandom {
 public:
  // The numbers in a replay file: this many little-endian doubles.
  static constexpr size_t kReplayCount = 118776;

  explicit UniformRandom(int32_t seed) : state_(static_cast<uint32_t>(seed)) {}

  double operator()();

  // From now on returns the numbers of the file, in order and from the start again after the last.
  // False, and no change, when the file is missing, too short or holds a number outside [0, 1).
  bool ReplayFrom(const std::filesystem::path& file);

 private:
  uint32_t state_;
  std::vector<double> replay_;
  size_t next_replayed_ = 0;
};
