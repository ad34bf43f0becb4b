#pragma once

#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

// The samples give no calibration. The text says why, in half a sentence that goes behind the names
// of the cameras: "too few samples are shared with the other cameras".
class CalibrationFailure : public std::runtime_error {
 public:
  explicit CalibrationFailure(const std::string& reason, std::vector<int> cameras = {})
      : std::runtime_error(reason), cameras_(std::move(cameras)) {}

  // Those to look at, by their positions among the samples; none when it isn't due to some of them.
  const std::vector<int>& GetCameras() const { return cameras_; }

 private:
  std::vector<int> cameras_;
};

// Somebody touched these cameras, so no calculation from these samples can succeed.
class CamerasMoved : public CalibrationFailure {
 public:
  explicit CamerasMoved(std::vector<int> cameras)
      : CalibrationFailure("moved while the marker was waved", std::move(cameras)) {}
};

// Another way to put the same samples together may succeed.
class ReconstructionFailure : public CalibrationFailure {
 public:
  using CalibrationFailure::CalibrationFailure;
};
