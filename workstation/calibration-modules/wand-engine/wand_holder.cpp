/*
 * Owns at most one engine behind a lock: the first call creates it, and later ones pause or resume
 * its wanding and ignore their clock.
 */
#include "workstation/calibration-modules/wand-engine/wand_holder.h"

#include <utility>

void CWandCalibrationHolder::StartOrToggleWanding(std::shared_ptr<WandClock> clock) {
  std::lock_guard guard(lock_);
  if (engine_ != nullptr) {
    engine_->ToggleWanding();
  } else {
    engine_ = std::make_unique<CWandCalibrationEngine>(settings_, std::move(clock));
  }
}

// Locals end in reverse order, so the engine, whose destructor waits for the solver's thread,
// doesn't hold up others at the lock.
void CWandCalibrationHolder::DestroyEngine() {
  std::unique_ptr<CWandCalibrationEngine> engine;  // ends after the lock is released
  std::lock_guard guard(lock_);
  engine.swap(engine_);
}
