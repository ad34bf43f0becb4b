#pragma once

#include <memory>
#include <span>
#include <vector>

#include "workstation/data/scene/camera_base.h"

// The calibrations of several cameras as a value, by serial number and bit for bit.
class CalibrationSet {
 public:
  using Cameras = std::span<const std::shared_ptr<CCameraBase>>;

  CalibrationSet() = default;
  // Those that the cameras have now, or that they have none.
  explicit CalibrationSet(Cameras cameras);

  // A camera that isn't in the set has none afterwards. What is masked and all other settings stay.
  void GiveTo(Cameras cameras) const;

 private:
  std::vector<CCameraBase> cameras_;
};

bool IsAnyCalibrated(CalibrationSet::Cameras cameras);
