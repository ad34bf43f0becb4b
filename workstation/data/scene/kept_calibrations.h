#pragma once

#include "workstation/data/scene/calibration_set.h"

// The calibrations that the live cameras have now, or that they have none, for as long as somebody
// tries out others. For the user interface's thread.
class KeptCalibrations {
 public:
  // Of all cameras that the document knows.
  KeptCalibrations();

  // Gives them back bit for bit, by serial number; a camera that has come since has none
  // afterwards. What is masked and all other settings stay.
  // Views and reconstruction are the caller's to refresh.
  void Restore() const;

 private:
  CalibrationSet calibrations_;
};
