#pragma once

#include <exception>
#include <stop_token>

#include "workstation/calibration-engine/run/uniform_random.h"

class CalibrationCancelled : public std::exception {
 public:
  const char* what() const noexcept override { return "The calibration was cancelled"; }
};

// What one calibration carries through all its steps.
struct CalibrationRun {
  UniformRandom random;
  std::stop_token cancel;

  // Every loop that can take long calls this once a round.
  void ThrowIfCancelled() const {
    if (cancel.stop_requested()) throw CalibrationCancelled();
  }
};
