/*
 * Takes numbers from a linear congruential generator until ReplayFrom accepts a file, and from
 * that file's list afterwards.
 */
#include "workstation/calibration-engine/run/uniform_random.h"

#include <algorithm>
#include <fstream>

double UniformRandom::operator()() {
  if (!replay_.empty()) {
    const double value = replay_[next_replayed_];
    next_replayed_ = (next_replayed_ + 1) % replay_.size();
    return value;
  }
  // Unsigned overflow wraps modulo 2^32. Seed 1 gives state 2745024, whose bits from 16 up are 41,
  // so the result is 41 / 32768.
  state_ = state_ * 214013 + 2531011;
  return ((state_ >> 16) & 0x7FFF) / 32768.0;
}

bool UniformRandom::ReplayFrom(const std::filesystem::path& file) {
  std::vector<double> numbers(kReplayCount);
  std::ifstream stream(file, std::ios::binary);
  const auto size = static_cast<std::streamsize>(numbers.size() * sizeof(double));
  if (!stream.read(reinterpret_cast<char*>(numbers.data()), size)) return false;
  // NaN fails the comparison too.
  if (!std::ranges::all_of(numbers, [](double x) { return x >= 0 && x < 1; })) return false;
  replay_ = std::move(numbers);
  next_replayed_ = 0;
  return true;
}
