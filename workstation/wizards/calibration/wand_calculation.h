#pragma once

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "workstation/calibration-modules/wand_calibration.h"
#include "workstation/calibration-modules/wand_samples.h"
#include "workstation/data/scene/camera_base.h"

// One calibration from a waved marker, on a thread of its own, which touches nothing but its copy
// of the samples. There is one at a time; the user interface's thread asks it how far it is.
class WandCalculation {
 public:
  WandCalculation(std::vector<WandCamera> samples, int minimum_cameras);
  // Cancels it, and waits for the thread.
  ~WandCalculation();

  bool HasEnded() const { return has_ended_; }
  // It ends soon, and has no result however far it has come.
  void Cancel() { worker_.request_stop(); }
  bool IsCancelled() const { return worker_.get_stop_token().stop_requested(); }
  // What the engine has said since the last call.
  std::string TakeOutput();

  // Once it has ended: gives the result to the document's cameras, by their serial numbers. False,
  // with every camera as it was, when it has failed or was cancelled.
  bool Apply() const;
  // Once it has ended without a result.
  const WandFailure& GetFailure() const { return failure_; }

 private:
  const std::vector<WandCamera> samples_;
  std::vector<StoredCalibResult> results_;  // the thread's until it has ended
  WandFailure failure_;                     // the thread's, too
  std::atomic<bool> has_ended_{false};
  std::jthread worker_;
};
