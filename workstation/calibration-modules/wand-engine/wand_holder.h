#pragma once

#include <memory>
#include <mutex>

#include "camera-library/core/toolkit/lock_item.h"
#include "workstation/calibration-modules/wand-engine/wand_engine.h"
#include "workstation/calibration-modules/wand-engine/wand_settings.h"

// The engine, if there is one, together with the lock that guards it:
//
//   if (const LockedWandEngine engine = holder.GetEngine()) engine->StopSolver();
//
// Frame groups are dropped for as long as it exists, so nobody keeps it while a dialog is open.
class LockedWandEngine {
 public:
  explicit operator bool() const { return engine_ != nullptr; }
  CWandCalibrationEngine* operator->() const { return engine_; }
  CWandCalibrationEngine& operator*() const { return *engine_; }

 private:
  friend class CWandCalibrationHolder;
  LockedWandEngine(std::unique_lock<LockItem> guard,
                   const std::unique_ptr<CWandCalibrationEngine>& engine)
      : guard_(std::move(guard)), engine_(guard_ ? engine.get() : nullptr) {}

  std::unique_lock<LockItem> guard_;
  CWandCalibrationEngine* engine_;
};

// Owns the wand's settings and, from the beginning of a wanding on, its engine.
class CWandCalibrationHolder {
 public:
  CWandCalibrationSettings GetSettings() const { return settings_.Get(); }
  void AssignSettings(const CWandCalibrationSettings& settings) { settings_.Assign(settings); }

  // Makes an engine, which is wanding; pauses or resumes the wanding of one that is there.
  void StartOrToggleWanding(std::shared_ptr<WandClock> clock = nullptr);
  // Stops its solver.
  void DestroyEngine();

  LockedWandEngine GetEngine() const { return {std::unique_lock(lock_), engine_}; }
  // Never waits: empty also while another thread has it.
  LockedWandEngine TryEngine() const {
    return {std::unique_lock(lock_, std::try_to_lock), engine_};
  }

 private:
  SharedWandSettings settings_;
  mutable LockItem lock_;
  std::unique_ptr<CWandCalibrationEngine> engine_;  // under the lock
};
