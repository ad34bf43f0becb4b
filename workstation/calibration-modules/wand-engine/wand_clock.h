#pragma once

#include "camera-library/core/toolkit/precision_time_base.h"
#include "workstation/calibration-modules/wand-engine/wand_texts.h"

// What the solver has just done: one search over all cameras, in the final phase over one.
struct WandSweep {
  WandState state;
  double globalCost;  // what the final phase lowers; 0 before it
};

// The time by which the engine grades, applies and judges a stall. Replaced by one that counts
// sweeps, it makes the result independent of the machine's speed.
class WandClock {
 public:
  virtual ~WandClock() = default;

  // Seconds since any beginning. Any thread may ask.
  virtual double Now() const { return stopwatch_.Elapsed(); }
  // On the solver's thread, after each sweep. False ends the solver as StopSolver does.
  virtual bool Tick(const WandSweep& /*sweep*/) { return true; }

 private:
  cPrecisionTimeBase stopwatch_;
};
