#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "workstation/tracking/solvers/marker_cloud.h"
#include "workstation/tracking/solvers/pattern_search.h"
#include "workstation/tracking/solvers/posture_solver.h"

// By how much two markers of a bone may differ from their distance, since skin moves.
inline constexpr float kBonePairTolerance = 0.006F;
// Radians from the reference rotation: 126 degrees. A search takes more for a wrong label.
inline constexpr float kLargestJointTurn = 2.2F;

// One way to see a skeleton in a frame.
struct SkeletonGuess {
  Assignment assignment;
  Posture posture;
};

// Finds a skeleton, or a limb of it, in any pose among the measurements of one frame.
class SkeletonSearch {
 public:
  // `available` says for each measurement whether it may be taken.
  SkeletonSearch(const Rig& rig, const MarkerCloud& cloud, std::vector<uint8_t> available,
                 PostureSolver& solver);

  // Empty unless 90 % of the markers are found, within 10 mm rms. The root lies no farther from
  // `near` than the radius; of performers who look alike, the nearest is taken.
  std::optional<SkeletonGuess> FindSkeleton(const CVector3& near, float radius);
  // Another guess for the limb that begins at a bone with markers, while the rest stays. Only whole
  // bones count. Empty when there is no other way to see that bone.
  std::optional<SkeletonGuess> FindLimb(int bone, const SkeletonGuess& present);

  // What speaks against a guess, in square metres: marker errors, missing markers, turned joints.
  float GetCost(const SkeletonGuess& guess, int limb = 0) const;

 private:
  std::vector<PatternMatch> FindRoots(const CVector3& near, float radius) const;
  std::vector<PatternMatch> FindBone(int bone, const SkeletonGuess& guess) const;
  // False when the bone can't stand like that.
  bool PutBone(int bone, const PatternMatch& match, SkeletonGuess& guess);
  // Both give up, and return false, when the limb's cost would pass the bound.
  bool GrowLimb(int bone, float bound, SkeletonGuess& guess);
  bool GrowChildren(int bone, float bound, SkeletonGuess& guess);
  void Reassign(SkeletonGuess& guess);
  float GetOwnCost(const SkeletonGuess& guess, int bone) const;
  bool IsConvincing(const SkeletonGuess& guess) const;

  const Rig& rig_;
  const MarkerCloud& cloud_;
  const std::vector<uint8_t> available_;
  PostureSolver& solver_;
  bool whole_bones_only_ = false;
  int trials_left_ = 0;
};

// The fewest markers with which a lost skeleton counts as found.
int GetAcquisitionCount(const Rig& rig);
