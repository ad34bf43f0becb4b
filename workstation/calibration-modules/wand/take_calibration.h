#pragma once

#include <functional>
#include <memory>
#include <stdexcept>
#include <vector>

#include "workstation/calibration-modules/wand-engine/wand_engine.h"
#include "workstation/calibration-modules/wand/recorded_camera.h"

class CCameraBase;
struct C2DTakeBody;

// The take gives no calibration; the text says why.
class WandCalibrationError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

// Counts 50 ms for each sweep of the solver, and ends it after 3,000 of them or as soon as a whole
// round of the final phase has brought less than a thousandth.
class SweepClock : public WandClock {
 public:
  explicit SweepClock(int camera_count) : camera_count_(camera_count) {}

  double Now() const override { return 0.05 * sweeps_; }
  bool Tick(const WandSweep& sweep) override;

 private:
  const int camera_count_;
  std::atomic<int> sweeps_{0};
  int final_sweeps_ = 0;
  double cost_before_round_ = 0;
};

// The calibration with the three-marker wand from a recorded take, with the default settings. A
// take gives the same cameras on any machine. Both steps throw a WandCalibrationError.
class WandTakeCalibration {
 public:
  struct Result {
    std::vector<std::shared_ptr<CCameraBase>> cameras;  // in the order of the take
    CWandDisplayStore figures;
  };
  // Called on the solver's thread when it has entered another phase.
  using Progress = std::function<void(WandState)>;

  // Collects the wand's samples from the take, whose frames must be in memory.
  WandTakeCalibration(const C2DTakeBody& take, CWandCalibrationSettings::WandType wand,
                      Progress progress = {});
  ~WandTakeCalibration();

  // Takes seconds.
  Result Solve();

 private:
  class ReportingClock;

  // Returns whether most cameras saw a single marker most of the time.
  bool Wand(const C2DTakeBody& take);
  void ThrowIfFailed() const;

  std::vector<std::unique_ptr<RecordedCamera, Vistrel::CameraDeleter>> cameras_;
  SharedWandSettings settings_;
  CWandCalibrationEngine engine_;
};
