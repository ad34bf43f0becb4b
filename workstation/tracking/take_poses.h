#pragma once

#include <functional>

#include "workstation/data/trajectories/take_samples.h"
#include "workstation/tracking/tracker.h"

class CSkeleton2;

// Puts the document's models onto the samples of an export, and back onto the current frame in the
// end. The tracker rests meanwhile.
class TakePoses {
 public:
  TakePoses(C3DTrackStreamArray& takes, const TakeSamples& samples);
  ~TakePoses();
  TakePoses(const TakePoses&) = delete;
  TakePoses& operator=(const TakePoses&) = delete;

  // Between two frames, each bone stands between its two poses.
  void Solve(int sample) const;

  // The first sample at which the model is seen; the samples' count when it never is. One that
  // repeats another has no markers to be seen by, and so is there from the first.
  int FindFirstSighting(CSkeleton2& model) const;

 private:
  const TrackerPause pause_;
  const TakeSamples samples_;
};
