#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "camera-library/core/trackers/trajectorizer_3d.h"
#include "workstation/base/math3d.h"
#include "workstation/reconstruction/marker_solver.h"

// Follows the markers from frame to frame, so that each keeps its id for as long as it is seen.
class MarkerIdentities {
 public:
  // Where the last frame's markers should be at this time, in seconds. Nothing when the last frame
  // was too long ago or came later, as when somebody jumps within a take.
  std::span<const CVector3> Expect(double time);
  // The ids of the next frame's markers, for the time that was asked about last. Of markers that
  // would do for the same one, the first counts.
  std::span<const int32_t> Identify(std::span<const MarkerSolver::Marker> markers);
  // The next frame has none before it.
  void Forget();

 private:
  struct KnownMarker {
    int32_t id;
    CVector3 position;
    CVector3 velocity;  // metres per second
  };

  void Follow(std::span<const MarkerSolver::Marker> markers);
  const KnownMarker* FindKnown(int32_t id) const;

  Core::cTrajectorizer3D trajectorizer_;
  std::vector<KnownMarker> known_;  // in the last frame, by id
  std::vector<KnownMarker> next_;
  double time_ = 0;  // of the frame at hand, seconds
  float since_ = 0;  // since the last frame, seconds
  std::vector<CVector3> expected_;
  std::vector<int32_t> ids_;
};
