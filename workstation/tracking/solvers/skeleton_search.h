#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "workstation/tracking/solvers/marker_cloud.h"
#include "workstation/tracking/solvers/pattern_search.h"
#include "workstation/tracking/solvers/posture_solver.h"

// One way to see a skeleton in a frame.
struct SkeletonGuess {
  Assignment assignment;
  Posture posture;
  // When FindSkeletons has made it:
  float cost = 0;      // square metres
  float presence = 0;  // see found.h
};

// Whether a search may take a measurement.
enum Availability : uint8_t {
  kTaken,
  kHeldLoosely,  // by another bone, which isn't sure of it
  kFree,
};

// What one search looks for, and how long.
struct SearchRules {
  CVector3 near = {};  // where the root was, metres
  float radius = 0;
  float least_share = 0;     // of the markers
  float largest_turn = 0;    // of a joint, radians
  int start = 0;             // the bone at which it begins
  int trials_left = 0;       // bones that it may still try
  bool is_followed = false;  // the performer, of whom just another view is wanted
  bool is_limb = false;      // of somebody who is followed: only whole bones count
};

// Finds a skeleton, or a limb of it, in any pose among the measurements of one frame.
class SkeletonSearch {
 public:
  // `available` is by measurement.
  SkeletonSearch(const Rig& rig, const MarkerCloud& cloud, std::vector<Availability> available,
                 PostureSolver& solver);

  // Everybody who may be the performer, each in the best way to see them, the cheapest first.
  // The root lies no farther from `near` than the radius, and of performers who look alike the
  // nearest is cheaper. Those with less than the least presence aren't looked for, but may be among
  // them; see found.h.
  std::vector<SkeletonGuess> FindSkeletons(const CVector3& near, float radius,
                                           float least_presence);
  // Brings a guess that was made in an earlier frame, with the measurements that its markers have
  // now, up to date. False when nobody is there any more.
  bool Renew(const CVector3& near, SkeletonGuess& guess);
  // Another guess for the limb that begins at a bone with markers, while the rest stays. Only whole
  // bones count, but for what their joints confirm. Empty when there is no other way to see that
  // bone.
  std::optional<SkeletonGuess> FindLimb(int bone, const SkeletonGuess& present);

  // What speaks against a guess, in square metres: marker errors, missing markers, turned joints.
  float GetCost(const SkeletonGuess& guess, int limb = 0) const;

 private:
  // Of its markers, rounded up.
  int CountOfShare(float share) const;
  // Adds those who grow from the rules' first bone.
  void FindFrom(SearchRules rules, std::vector<SkeletonGuess>& found);
  // The same from two markers of the hip, for those who stand or walk.
  void FindUpright(SearchRules rules, std::vector<SkeletonGuess>& found);
  void GrowWhole(SearchRules& rules, SkeletonGuess guess, std::vector<SkeletonGuess>& found);
  // Gives every marker what it can have. False when too few have anything.
  bool Complete(const CVector3& near, SkeletonGuess& guess);
  std::vector<PatternMatch> FindStarts(const SearchRules& rules) const;
  void BeginAt(int bone, const PatternMatch& match, SkeletonGuess& guess) const;
  std::vector<SkeletonGuess> ListUprightHips(const SearchRules& rules) const;
  void StandUpright(SkeletonGuess& guess) const;
  int CountSupport(const Posture& posture) const;
  std::vector<SkeletonGuess> ListHips(SearchRules& rules, const SkeletonGuess& begun);
  std::vector<PatternMatch> FindBone(const SearchRules& rules, int bone,
                                     const SkeletonGuess& guess) const;
  // False when the bone can't stand like that.
  bool PutBone(SearchRules& rules, int bone, const PatternMatch& match, SkeletonGuess& guess);
  // Both give up, and return false, when the limb's cost would pass the bound.
  bool GrowLimb(SearchRules& rules, int bone, float bound, SkeletonGuess& guess);
  bool GrowChildren(SearchRules& rules, int bone, float bound, SkeletonGuess& guess);
  void Reassign(SkeletonGuess& guess);
  float GetOwnCost(const SkeletonGuess& guess, int bone) const;
  float GetPresence(const SkeletonGuess& guess) const;
  // Whether a bone's markers lie to each other as only moved skin explains.
  bool HasMovedSkin(const SkeletonGuess& guess) const;

  const Rig& rig_;
  const MarkerCloud& cloud_;
  const std::vector<Availability> available_;
  PostureSolver& solver_;
};
