/*
 * Turns pushed counts into rates in two ways. Frames are summed in time buckets, of which only the
 * closed ones count, so a rate changes just when a later push closes a bucket. Bytes are kept as
 * single samples in a ring, behind a lock that readers take too.
 */
#include "camera-library/core/toolkit/rate_calculators.h"

#include <algorithm>
#include <mutex>
#include <numeric>

namespace {
constexpr double kBucketSeconds = 0.15;
constexpr double kTinyDuration = 1e-6;  // keeps an empty history from dividing by zero
}  // namespace

void cFrameRateCalculator::Reset() {
  counts_.fill(0);
  durations_.fill(kTinyDuration);
  bucket_start_ = 0;
  since_start_.CatchUp();
}

void cFrameRateCalculator::Push(int count) {
  const double now = since_start_.Elapsed();
  if (now - bucket_start_ > kBucketSeconds) {
    // Slot 0 is the open bucket. It gets its true length, then moves to slot 1 with its count, and
    // the oldest bucket drops out.
    durations_[0] = now - bucket_start_;
    std::shift_right(counts_.begin(), counts_.end(), 1);
    std::shift_right(durations_.begin(), durations_.end(), 1);
    bucket_start_ = now;
    counts_[0] = 0;
  }
  counts_[0] += count;
}

float cFrameRateCalculator::Calculate() const {
  // Skips the open bucket. With 30 events in a single closed bucket of 0.16 s the result is about
  // 187 per second.
  const int count = std::accumulate(counts_.begin() + 1, counts_.end(), 0);
  const double seconds = std::accumulate(durations_.begin() + 1, durations_.end(), 0.0);
  return static_cast<float>(count / seconds);
}

void cDataRateCalculator::Push(int bytes) {
  std::lock_guard guard(lock_);
  samples_[next_slot_] = {since_start_.Elapsed(), bytes};
  sample_count_ = std::min(sample_count_ + 1, kSamples);
  next_slot_ = (next_slot_ + 1) % kSamples;
}

float cDataRateCalculator::Calculate() const {
  std::lock_guard guard(lock_);
  if (sample_count_ < 2) return 0;
  // Once the ring has wrapped, slot 0 needn't be the oldest, so both ends are searched for.
  double earliest = samples_[0].time, latest = samples_[0].time, bytes = 0;
  for (int i = 0; i < sample_count_; ++i) {
    earliest = std::min(earliest, samples_[i].time);
    latest = std::max(latest, samples_[i].time);
    bytes += samples_[i].bytes;
  }
  constexpr double kStoppedAfterSeconds = 1.0;
  // Samples with equal times would divide by zero.
  if (since_start_.Elapsed() - latest > kStoppedAfterSeconds || latest <= earliest) return 0;
  return static_cast<float>(bytes / (latest - earliest));
}

float cDataRateCalculator::MeanSize() const {
  std::lock_guard guard(lock_);
  if (sample_count_ == 0) return 0;
  double bytes = 0;
  for (int i = 0; i < sample_count_; ++i) bytes += samples_[i].bytes;
  return static_cast<float>(bytes / sample_count_);
}
