#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <vector>

#include "workstation/tracking/solvers/posture_solver.h"
#include "workstation/tracking/solvers/rig.h"

class C3DTrackStream;

// How a rig stands in the frames of a take. That depends on nothing but the take: frames may be
// solved in any order. Where a frame shows too little of an arm or a leg, that stands between the
// nearest frames before and after that show more of it; the trunk, between those that show enough.
// It is held there, the more the nearer they are. Where none is near, as when a marker is missing
// for good, it goes on from frame to frame. Unless the rig is jointed, only its root is solved.
//
// It remembers what it has found out about other frames for as long as their samples stay the same.
class LabelledSolver {
 public:
  // The rig outlives it.
  LabelledSolver(const Rig& rig, bool is_jointed);

  // The trajectories are those of the rig's markers, null for one without. Empty when neither the
  // frame nor any near it says where the rig is.
  std::optional<Posture> Solve(std::span<const C3DTrackStream* const> tracks, int frame);
  // What those trajectories show.
  Sightings GetSightings(int frame) const;

 private:
  // Frames in a row that don't tell what is asked of them.
  struct Silence {
    int first = 0;
    int last = -1;
  };
  struct HiddenLimb {
    int seen = 0;     // of its markers
    Silence silence;  // of frames that show no more
  };
  struct SolvedFrame {
    Sightings sightings;
    Posture posture;
  };

  // How a bone stands that the frame at hand doesn't show, as other frames have it.
  struct Expectation {
    RigidPose pose;     // its rotation in the parent's frame, and the root's position
    CQuaternion usual;  // from which it is never far
    float play = 0;     // radians by which it may have turned since those frames
  };

  void Watch(std::span<const C3DTrackStream* const> tracks);
  std::optional<Posture> SolveFrame(int frame, bool guesses_hidden_limbs);
  template <typename Expect>
  Posture SolveWith(Posture start, int frame, const Sightings& sightings, Expect expect);
  Posture SolveFrom(Posture posture, const Sightings& sightings, std::span<const JointPull> pulls);
  void TurnWithBody(const Sightings& sightings, Posture& posture) const;
  void PlaceByTwoOfThree(int bone, const Sightings& sightings, Posture& posture) const;
  const Posture& SolveAlone(int frame);
  const Posture& SolveAsShown(int frame);

  std::optional<CVector3> GetSample(int marker, int frame) const;
  std::vector<JointPull> ListRestPulls() const;

  std::optional<Expectation> BridgeHidden(int bone, int frame);
  std::optional<Expectation> BridgeUndetermined(int bone, int frame);
  template <typename Qualifies, typename SolveOther>
  std::optional<Expectation> Bridge(int bone, int frame, Silence& silence, Qualifies qualifies,
                                    SolveOther solve);
  Expectation GoOn(int bone, int frame);
  const Posture& FollowTo(int waypoint);

  bool IsJointShown(int bone, int frame) const;
  bool IsDeterminedAt(int guide, int frame) const;
  int CountSeen(int limb, int frame) const;
  bool HasBranches(int limb) const;
  bool IsCollarBone(int bone) const;

  const Rig& rig_;
  const bool is_jointed_;
  PostureSolver solver_;

  std::span<const C3DTrackStream* const> tracks_;  // of the last call
  int frame_count_ = 0;
  std::vector<uint64_t> samples_ids_;  // of the trajectories, when the following was found out

  // By bone.
  std::vector<HiddenLimb> hidden_;
  std::vector<Silence> undetermined_;
  // By frame.
  std::map<int, Posture> solved_as_shown_;   // but for what it hides
  std::map<int, SolvedFrame> solved_alone_;  // without a look at others, so it outlives their edits
  // One frame in every few, each solved from the one before. Only the first of them are known to be
  // those of the present samples.
  std::vector<SolvedFrame> waypoints_;
  int first_waypoint_ = 0;  // counted from the take's beginning
  int checked_waypoints_ = 0;
};
