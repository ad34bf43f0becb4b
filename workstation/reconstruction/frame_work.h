#pragma once

#include <cstddef>

#include "workstation/base/processors.h"

// Spreads the work on a frame over several processors when there is enough of it to gain by that.
// The frames of a usual studio stay on the thread that asks.
class FrameWork {
 public:
  static constexpr int kParts = 16;

  // Calls work(part, i) for each i below the count, with the part that it belongs to. Calls of one
  // part come one after the other. Effort counts about as many twentieths of a microsecond.
  template <typename Work>
  void ForEach(size_t count, size_t effort, Work work) {
    constexpr size_t kLargeEffort = 4000;
    const auto do_part = [&](int part) {
      const size_t end = count * (part + 1) / kParts;
      for (size_t i = count * part / kParts; i < end; ++i) work(part, i);
    };
    if (effort >= kLargeEffort) {
      processors_.DoParts(kParts, do_part);
    } else {
      for (int part = 0; part < kParts; ++part) do_part(part);
    }
  }

 private:
  Processors processors_;
};
