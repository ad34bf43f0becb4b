#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "workstation/data/scene/camera_base.h"
#include "workstation/data/scene/kept_calibrations.h"
#include "workstation/data/takes-2d/point_set.h"

// The live cameras as they are now: which ones are in use, how they are set and masked, and their
// calibration. For as long as somebody tries out others; meanwhile a project that is saved gets
// this one, and cameras that film the scene find markers. For the user interface's thread.
class KeptCameras {
 public:
  KeptCameras();
  ~KeptCameras();
  KeptCameras(const KeptCameras&) = delete;
  KeptCameras& operator=(const KeptCameras&) = delete;

  // Puts everything back. Cameras that run are stopped when others are in use now. Views and
  // reconstruction are the caller's to refresh.
  void Restore() const;

 private:
  const KeptCalibrations calibrations_;
  const C2DCameraTable in_use_;
  std::vector<uint8_t> settings_;       // as a calibration file; empty without cameras
  int shown_take_ = -1;                 // the 2D take that is played
  std::vector<uint8_t> opened_for_it_;  // the calibration that the user has opened for it
};
