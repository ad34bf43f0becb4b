#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "workstation/calibration-modules/wand-engine/camera_record.h"
#include "workstation/calibration-modules/wand-engine/wand_clock.h"
#include "workstation/calibration-modules/wand-engine/wand_display.h"

using WandCameras = std::vector<std::unique_ptr<CWandCameraRecord>>;

// What the wanding and the solver of one engine share. The cameras belong to the solver while it
// runs; others then read only which samples were found, and where in the image.
struct WandSession {
  WandSession(SharedWandSettings& settings, std::shared_ptr<WandClock> clock)
      : settings(settings), clock(std::move(clock)) {}

  // The camera's number, if it is due to one.
  void Fail(WandError error, int camera = 0) {
    errorCamera = camera;
    errorCode = error;
    state = WandState::kError;
  }

  SharedWandSettings& settings;
  const std::shared_ptr<WandClock> clock;
  WandCameras cameras;

  std::atomic<WandState> state{WandState::kWanding};
  std::atomic<WandError> errorCode{WandError::kNone};
  std::atomic<int> errorCamera{0};
  std::atomic<bool> originLocked{false};

  mutable std::mutex engineLock;  // comes after the holder's
  CWandDisplayStore published;    // under the lock, so that nobody sees half of a solution
};
