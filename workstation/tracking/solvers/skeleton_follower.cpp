#include "workstation/tracking/solvers/skeleton_follower.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "workstation/tracking/solvers/found.h"

namespace {

// Keeps joints still that the markers say little about: square metres per square radian of change
// since the last frame.
constexpr float kStillnessWeight = 0.001F;
constexpr int kTrackingIterations = 3;
constexpr int kFirstIterations = 10;  // from a guess
// An upper arm's markers stray by a centimetre from where they are worn, and its shoulder by some
// from its usual place. So that counts like this part of a marker while a real one is hidden.
constexpr float kUsualShoulderWeight = 0.2F;
// By which the usual place follows in every frame that shows the shoulder.
constexpr float kShareOfNewestShoulder = 0.005F;

// Metres.
constexpr float kStrainedMarkerError = 0.015F;
constexpr float kLargestSkeletonError = 0.015F;  // rms; with more it isn't the performer
constexpr float kRootRepairRadius = 0.6F;
// Square metres by which another guess must be better, so that two don't take turns.
constexpr float kRepairGain = 0.01F * 0.01F;
// After a repair that came to nothing.
constexpr int kFramesBetweenLimbRepairs = 3;
constexpr int kFramesBetweenRootRepairs = 10;

std::vector<int> ListAllMarkers(const Rig& rig) {
  std::vector<int> markers(rig.GetMarkerCount());
  std::iota(markers.begin(), markers.end(), 0);
  return markers;
}

// Whether so much is free around a hip that lacks markers that it may be seen elsewhere. Else it is
// only hidden, and no search would find more.
bool MayBeElsewhere(const MarkerCloud& cloud, const CVector3& hip) {
  int free_count = 0;
  cloud.ForEachNear(hip, kRootRepairRadius,
                    [&](int measurement, float) { free_count += cloud.IsFree(measurement); });
  return free_count >= 3;
}

Candidate MakeCandidate(SkeletonGuess&& guess) {
  const float merit = static_cast<float>(guess.assignment.size()) * kMissingMarkerCost - guess.cost;
  return {std::move(guess.assignment), std::move(guess.posture), merit,
          guess.presence >= kPresenceOfFoundSkeleton ? Proof{} : kProofOfDoubtfulSkeleton};
}

}  // namespace

SkeletonFollower::SkeletonFollower(const Rig& rig, const RigidPose& root)
    : Follower(rig, root, ListAllMarkers(rig)), at_rest_(rig), frames_to_wait_(rig.GetBoneCount()) {
  for (int bone = 0; bone < rig_.GetBoneCount(); ++bone) {
    if (rig_.IsBareCollarBone(bone))
      collar_bones_.push_back({bone, rig_.GetBones()[bone].reference});
  }
}

void SkeletonFollower::Solve(const FrameAtHand& frame) {
  const Sightings sightings = frame.cloud.GetSightings(assignment_);
  pulls_.clear();
  // In somebody who was just found, a joint that the markers leave open has only been guessed. Near
  // its rest an elbow isn't bent the wrong way, and stays so.
  const bool is_new = !HasBeenFound() || !WasFound();
  const auto is_open = [&](int bone) {
    const int support = rig_.GetSupport(bone);
    return support != kNoIndex &&
           !(rig_.IsDetermined(bone, sightings) && rig_.IsDetermined(support, sightings));
  };
  // The root isn't held: while most of the hip is hidden, it turns with the chest.
  for (int bone = 1; bone < rig_.GetBoneCount(); ++bone) {
    if (rig_.GetGuide(bone) == kNoIndex) continue;
    const CQuaternion& likely =
        is_new && is_open(bone) ? rig_.GetBones()[bone].reference : last_posture_.rotations[bone];
    pulls_.push_back({bone, likely, kStillnessWeight});
  }
  // What is left of an upper arm's markers tells the shoulder from the elbow only by millimetres:
  // from frame to frame both would drift away.
  for (const auto& [bone, usual_rotation] : collar_bones_) {
    if (rig_.IsDetermined(bone, sightings)) continue;
    const float squared_length = rig_.GetBones()[bone + 1].offset.SquaredLength();
    pulls_.push_back({bone, usual_rotation, kUsualShoulderWeight * squared_length});
  }
  posture_ = last_posture_;
  solver_.Solve(rig_, sightings, pulls_, is_new ? kFirstIterations : kTrackingIterations, posture_);
  ShareTwists(rig_, posture_);
  for (auto& [bone, usual_rotation] : collar_bones_) {
    if (!rig_.IsDetermined(bone, sightings)) continue;
    usual_rotation =
        QuaternionSlerp(usual_rotation, posture_.rotations[bone], kShareOfNewestShoulder);
  }
}

bool SkeletonFollower::IsLoose(int bone) const {
  const auto count = [&](int other) {
    const auto is_assigned = [&](int marker) { return assignment_[marker] != kNoIndex; };
    return std::ranges::count_if(rig_.GetMarkersOf(other), is_assigned);
  };
  const int needed = rig_.GetNeededCount(bone);
  if (count(bone) < needed) return true;
  // Two markers behind a hidden bone may well be the other foot's.
  const int support = rig_.GetSupport(bone);
  return needed < 3 && support > 0 && count(support) == 0;
}

void SkeletonFollower::Verify(FrameAtHand& frame) {
  bool has_dropped = false;
  for (int marker = 0; marker < rig_.GetMarkerCount(); ++marker) {
    int& measurement = assignment_[marker];
    if (measurement != kNoIndex && Distance(frame.cloud.GetPosition(measurement),
                                            posture_.markers[marker]) > kLargestMarkerError) {
      measurement = kNoIndex;
      has_dropped = true;
    }
  }
  if (has_dropped) Fit(frame);

  // A few markers fit a jointed figure wherever they come from.
  const int count = CountAssigned(assignment_);
  const float squared_errors = GetSquaredErrors(frame.cloud.GetSightings(assignment_), posture_);
  if (count * 4 < rig_.GetMarkerCount() ||
      squared_errors > static_cast<float>(count) * kLargestSkeletonError * kLargestSkeletonError) {
    Lose(frame);
  }
}

void SkeletonFollower::Repair(FrameAtHand& frame) {
  for (int bone = 0; bone < rig_.GetBoneCount(); ++bone) {
    if (rig_.GetMarkersOf(bone).empty()) continue;
    if (frames_to_wait_[bone] > 0) {
      --frames_to_wait_[bone];
      continue;
    }
    if (bone == 0) wants_other_view_ = false;
    const bool lacks_markers =
        bone == 0 ? CountAssigned(assignment_) * 3 < rig_.GetMarkerCount() * 2 ||
                        (IsLoose(0) && MayBeElsewhere(frame.cloud, posture_.root_position))
                  : IsLoose(bone);
    if (!lacks_markers && !IsStrained(frame.cloud, bone)) continue;
    if (bone == 0) {
      RepairAll(frame);
    } else {
      RepairLimb(frame, bone);
    }
  }
}

bool SkeletonFollower::IsStrained(const MarkerCloud& cloud, int bone) const {
  const std::span<const int> markers = rig_.GetMarkersOf(bone);
  const auto is_far_off = [&](int marker) {
    return assignment_[marker] != kNoIndex &&
           Distance(cloud.GetPosition(assignment_[marker]), posture_.markers[marker]) >
               kStrainedMarkerError;
  };
  if (std::ranges::any_of(markers, is_far_off)) return true;
  const float tolerance = rig_.HasSoftSkin(bone) ? kSoftPairTolerance : kBonePairTolerance;
  if (GetLargestPairError(rig_, bone, assignment_, cloud) > tolerance) return true;

  // Two markers that have changed places turn their bone over. Those above it that have no markers
  // share in that twist.
  const int support = rig_.GetSupport(bone);
  if (support == kNoIndex) return false;
  const auto turn_in = [&](const Posture& posture) {
    return QuaternionProduct(posture.bones[bone].rotation,
                             posture.bones[support].rotation.Conjugate());
  };
  return TurnBetween(turn_in(at_rest_), turn_in(posture_)).Length() > kUsualJointTurn;
}

std::vector<Availability> SkeletonFollower::ListAvailable(const MarkerCloud& cloud,
                                                          int limb) const {
  std::vector<Availability> available(cloud.GetCount());
  for (int measurement = 0; measurement < cloud.GetCount(); ++measurement) {
    const MarkerCloud::Claim& claim = cloud.GetClaim(measurement);
    const bool is_own =
        claim.owner == this && rig_.IsInLimb(rig_.GetMarkers()[claim.marker].bone, limb);
    available[measurement] = claim.owner == nullptr || is_own ? kFree
                             : claim.is_loose                 ? kHeldLoosely
                                                              : kTaken;
  }
  return available;
}

void SkeletonFollower::RepairLimb(FrameAtHand& frame, int bone) {
  SkeletonSearch search(rig_, frame.cloud, ListAvailable(frame.cloud, bone), solver_);
  const SkeletonGuess present{assignment_, posture_};
  const std::optional<SkeletonGuess> other = search.FindLimb(bone, present);
  if (other && search.GetCost(*other) + kRepairGain < search.GetCost(present)) {
    Adopt(frame, other->assignment, other->posture);
  } else if (other) {
    frames_to_wait_[bone] = kFramesBetweenLimbRepairs;
  }
}

void SkeletonFollower::RepairAll(FrameAtHand& frame) {
  frames_to_wait_[0] = kFramesBetweenRootRepairs;
  wants_other_view_ = frame.is_live;
  if (frame.is_live) return;
  const std::vector<Candidate> found = Search(frame);
  if (!found.empty()) Reconsider(frame, found.front());
}

void SkeletonFollower::Reconsider(FrameAtHand& frame, const Candidate& other) {
  const bool is_near =
      Distance(other.posture.root_position, posture_.root_position) <= kRootRepairRadius;
  if (!is_near || !other.proof.IsImmediate()) return;
  const SkeletonSearch search(rig_, frame.cloud, {}, solver_);
  if (search.GetCost({other.assignment, other.posture}) + kRepairGain <
      search.GetCost({assignment_, posture_})) {
    Adopt(frame, other.assignment, other.posture);
    frames_to_wait_[0] = 0;
    wants_other_view_ = false;
  }
}

std::vector<Candidate> SkeletonFollower::Search(const FrameAtHand& frame) {
  return PlanSearch(frame)(frame);
}

Follower::LongSearch SkeletonFollower::PlanSearch(const FrameAtHand& frame) const {
  const float radius = IsFound() ? kRootRepairRadius : std::numeric_limits<float>::infinity();
  const float least_presence = IsFound() ? kPresenceOfFoundSkeleton : kPresenceOfDoubtfulSkeleton;
  return [=, rig = rig_, near = posture_.root_position,
          available = ListAvailable(frame.cloud, 0)](const FrameAtHand& searched) {
    PostureSolver solver;
    SkeletonSearch search(rig, searched.cloud, available, solver);
    std::vector<Candidate> candidates;
    for (SkeletonGuess& guess : search.FindSkeletons(near, radius, least_presence)) {
      candidates.push_back(MakeCandidate(std::move(guess)));
    }
    return candidates;
  };
}

std::optional<Candidate> SkeletonFollower::Renew(const FrameAtHand& frame, Candidate candidate) {
  SkeletonSearch search(rig_, frame.cloud, ListAvailable(frame.cloud, 0), solver_);
  SkeletonGuess guess{std::move(candidate.assignment), std::move(candidate.posture)};
  if (!search.Renew(posture_.root_position, guess)) return {};
  return MakeCandidate(std::move(guess));
}
