#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "camera-library/core/toolkit/bytes.h"
#include "camera-library/core/toolkit/rate_calculators.h"

// Puts the fragments of one message together again. One that is missing or out of order loses its
// message and no other, because the first fragment always begins the next one. One that comes twice
// does no harm.
//
// Used by the receive thread alone; the counters and rates may be read from anywhere.
class cPacketAggregator {
 public:
  explicit cPacketAggregator(std::size_t capacity) { buffer_.reserve(capacity); }

  void AddFragment(int index, Bytes bytes);
  // The whole message, valid until the next fragment; nothing when the message is lost.
  std::optional<Bytes> Finish();
  // Begins the next message.
  void Reset();

  int NextIndex() const { return next_index_; }
  bool Failed() const { return failed_; }

  int Accepted() const { return accepted_; }                 // fragments
  int Rejected() const { return rejected_; }                 // fragments
  int Successes() const { return successes_; }               // messages
  int Failures() const { return failures_; }                 // messages
  float GoodRate() const { return good_rate_.Calculate(); }  // bytes per second
  float BadRate() const { return bad_rate_.Calculate(); }    // bytes per second

 private:
  void Reject(std::size_t size);

  std::vector<std::uint8_t> buffer_;  // never grows past what was reserved
  int next_index_ = 0;
  bool failed_ = false;
  bool success_counted_ = false;
  std::atomic<int> accepted_{0};
  std::atomic<int> rejected_{0};
  std::atomic<int> successes_{0};
  std::atomic<int> failures_{0};
  cDataRateCalculator good_rate_;
  cDataRateCalculator bad_rate_;
};
