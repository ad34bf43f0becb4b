#pragma once

#include "workstation/doors/doc.h"

// While one exists, the document's cameras have the live cameras' calibration, also while a take is
// played. Whoever reads or changes that one needs it. Nobody who shows or reconstructs the take
// notices, because that happens later or with copies. For the user interface's thread.
class LiveCalibration {
 public:
  LiveCalibration() : hides_take_(DocShowLiveCalibration()) {}
  ~LiveCalibration() {
    if (hides_take_) DocHideLiveCalibration();
  }
  LiveCalibration(const LiveCalibration&) = delete;
  LiveCalibration& operator=(const LiveCalibration&) = delete;

 private:
  const bool hides_take_;
};
