#pragma once

#include <array>

#include "camera-library/core/toolkit/lock_item.h"
#include "camera-library/core/toolkit/precision_time_base.h"

// Events per second over the last 30 closed buckets of at least 0.15 s each. One writer.
class cFrameRateCalculator {
 public:
  cFrameRateCalculator() { Reset(); }
  void Reset();
  void Push(int count);
  // 0 before any bucket has closed.
  float Calculate() const;

 private:
  static constexpr int kBuckets = 31;  // the open one and 30 closed ones, newest first
  std::array<int, kBuckets> counts_;
  std::array<double, kBuckets> durations_;  // seconds
  cPrecisionTimeBase since_start_;
  double bucket_start_;  // seconds since start
};

// Bytes per second over the last ten samples. One writer; other threads may read at any time and
// get an advisory figure.
class cDataRateCalculator {
 public:
  void Push(int bytes);
  // 0 with fewer than two samples, or when the newest is older than a second.
  float Calculate() const;
  // Mean size of the samples in bytes, 0 without any.
  float MeanSize() const;

 private:
  struct Sample {
    double time;  // seconds since start
    int bytes;
  };
  static constexpr int kSamples = 10;
  mutable LockItem lock_;
  std::array<Sample, kSamples> samples_;
  int sample_count_ = 0;
  int next_slot_ = 0;
  cPrecisionTimeBase since_start_;
};
