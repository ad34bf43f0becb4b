#include "workstation/tracking/solvers/skeleton_search.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace {

constexpr size_t kMostRootCandidates = 12;
constexpr size_t kMostBoneCandidates = 6;
// Bones that are tried in one search, which keeps it to some milliseconds in any cloud.
constexpr int kMostBoneTrials = 400;
constexpr int kSearchIterations = 4;

// Metres by which a marker may miss its distance from a joint, and from one that isn't sure.
constexpr float kJointTolerance = 0.020F;
constexpr float kLooseJointTolerance = 0.050F;
// A skeleton that was fitted to a person who isn't built like its template leaves 4 to 6 mm.
constexpr float kLargestRmsError = 0.010F;

// Square metres.
constexpr float kMissingMarkerCost = kLargestMarkerError * kLargestMarkerError;
constexpr float kCostOfSquareRadian = 0.005F * 0.005F;
constexpr float kCostOfMetreAway = 0.003F * 0.003F;
constexpr float kNoCostBound = std::numeric_limits<float>::infinity();

// All of its measurements are those of the other as well.
bool IsPartOfMatch(const PatternMatch& part, const PatternMatch& whole) {
  for (size_t i = 0; i < part.measurements.size(); ++i) {
    const int measurement = part.measurements[i];
    if (measurement != kNoIndex && measurement != whole.measurements[i]) return false;
  }
  return true;
}

}  // namespace

int GetAcquisitionCount(const Rig& rig) { return (rig.GetMarkerCount() * 9 + 9) / 10; }

SkeletonSearch::SkeletonSearch(const Rig& rig, const MarkerCloud& cloud,
                               std::vector<uint8_t> available, PostureSolver& solver)
    : rig_(rig), cloud_(cloud), available_(std::move(available)), solver_(solver) {}

std::optional<SkeletonGuess> SkeletonSearch::FindSkeleton(const CVector3& near, float radius) {
  const int needed = GetAcquisitionCount(rig_);
  if (std::ranges::count(available_, 1) < needed) return {};
  whole_bones_only_ = false;
  trials_left_ = kMostBoneTrials;

  // Markers that the walk down the tree misses may still come with the reassignment.
  const float bound = static_cast<float>(rig_.GetMarkerCount() - needed + 4) * kMissingMarkerCost +
                      static_cast<float>(needed) * kLargestRmsError * kLargestRmsError;
  std::optional<SkeletonGuess> best;
  float least_cost = kNoCostBound;
  for (const PatternMatch& root : FindRoots(near, radius)) {
    SkeletonGuess guess{Assignment(rig_.GetMarkerCount(), kNoIndex), Posture(rig_)};
    if (!PutBone(0, root, guess)) continue;
    if (!GrowChildren(0, std::min(bound, least_cost + kMissingMarkerCost), guess)) continue;
    for (int round = 0; round < 3; ++round) Reassign(guess);
    const float cost =
        GetCost(guess) + kCostOfMetreAway * Distance(guess.posture.root_position, near);
    if (cost < least_cost && IsConvincing(guess)) {
      least_cost = cost;
      best = std::move(guess);
    }
  }
  return best;
}

std::optional<SkeletonGuess> SkeletonSearch::FindLimb(int bone, const SkeletonGuess& present) {
  whole_bones_only_ = true;
  trials_left_ = kMostBoneTrials / 10;
  SkeletonGuess guess = present;
  for (int marker = 0; marker < rig_.GetMarkerCount(); ++marker) {
    // What other bones hold loosely is free for the limb; they get the rest back afterwards.
    int& measurement = guess.assignment[marker];
    const int carrier = rig_.GetMarkers()[marker].bone;
    const bool holds_limb = carrier != bone && rig_.IsInLimb(bone, carrier);
    if (measurement != kNoIndex && available_[measurement] && !holds_limb) measurement = kNoIndex;
  }
  const auto is_new = [&](const PatternMatch& match) {
    return !std::ranges::equal(match.measurements, rig_.GetMarkersOf(bone), {}, {},
                               [&](int marker) { return present.assignment[marker]; });
  };
  if (std::ranges::none_of(FindBone(bone, guess), is_new)) return {};

  GrowLimb(bone, kNoCostBound, guess);
  Reassign(guess);
  return guess;
}

std::vector<PatternMatch> SkeletonSearch::FindRoots(const CVector3& near, float radius) const {
  const auto admits = [&](int, int measurement) {
    return available_[measurement] && Distance(cloud_.GetPosition(measurement), near) <= radius;
  };
  std::vector<PatternMatch> roots;
  for (PatternMatch& match :
       FindPattern({rig_.GetPatternOf(0), kBonePairTolerance, 3, 1, admits}, cloud_)) {
    const auto contains = [&](const PatternMatch& root) { return IsPartOfMatch(match, root); };
    if (std::ranges::none_of(roots, contains)) roots.push_back(std::move(match));
    if (roots.size() == kMostRootCandidates) break;
  }
  return roots;
}

std::vector<PatternMatch> SkeletonSearch::FindBone(int bone, const SkeletonGuess& guess) const {
  const Sightings sightings = cloud_.GetSightings(guess.assignment);
  const int known = FindKnownJoint(rig_, sightings, bone);
  const CVector3 joint = guess.posture.bones[known].position;
  float play =
      rig_.IsDetermined(rig_.GetParent(known), sightings) ? kJointTolerance : kLooseJointTolerance;
  for (int between = bone; between != known; between = rig_.GetParent(between)) {
    play += rig_.GetBones()[between].offset.Length();
  }

  std::vector<uint8_t> is_open = available_;
  for (const int measurement : guess.assignment) {
    if (measurement != kNoIndex) is_open[measurement] = false;
  }
  const std::span<const CVector3> pattern = rig_.GetPatternOf(bone);
  const auto admits = [&](int point, int measurement) {
    return is_open[measurement] && std::abs(Distance(cloud_.GetPosition(measurement), joint) -
                                            pattern[point].Length()) <= play;
  };
  const int needed = rig_.GetNeededCount(bone);
  const int least_count = whole_bones_only_ ? needed : std::max(needed - 1, 1);
  std::vector<PatternMatch> matches =
      FindPattern({pattern, kBonePairTolerance, least_count, 1, admits}, cloud_);
  if (matches.size() > kMostBoneCandidates) matches.resize(kMostBoneCandidates);
  return matches;
}

bool SkeletonSearch::PutBone(int bone, const PatternMatch& match, SkeletonGuess& guess) {
  if (--trials_left_ < 0) return false;
  const std::span<const int> markers = rig_.GetMarkersOf(bone);
  for (size_t i = 0; i < markers.size(); ++i) guess.assignment[markers[i]] = match.measurements[i];
  const Sightings sightings = cloud_.GetSightings(guess.assignment);
  Posture& posture = guess.posture;
  if (bone == 0) {
    PlaceBone(rig_, sightings, bone, posture);
    return GetRmsError(rig_.GetPairs(bone, sightings), posture.bones[0]) <= kBonePairTolerance;
  }

  // However these stood before says nothing about the new markers.
  const int above = rig_.GetParent(FindKnownJoint(rig_, sightings, bone));
  for (int moved = bone; moved != above; moved = rig_.GetParent(moved)) {
    posture.rotations[moved] = rig_.GetBones()[moved].reference;
  }
  posture.Update(rig_);
  PlaceBone(rig_, sightings, bone, posture);
  solver_.Solve(rig_, sightings, {}, kSearchIterations, posture);

  for (int moved = bone; moved != above; moved = rig_.GetParent(moved)) {
    const CVector3 turn = TurnBetween(rig_.GetBones()[moved].reference, posture.rotations[moved]);
    if (turn.Length() > kLargestJointTurn) return false;
  }
  return std::ranges::all_of(markers, [&](int marker) {
    return !sightings[marker] ||
           Distance(*sightings[marker], posture.markers[marker]) <= kLargestMarkerError;
  });
}

bool SkeletonSearch::GrowLimb(int bone, float bound, SkeletonGuess& guess) {
  if (rig_.GetGuide(bone) == kNoIndex) return true;
  const int marker_count = static_cast<int>(rig_.GetMarkersOf(bone).size());
  if (marker_count == 0) return GrowChildren(bone, bound, guess);

  std::vector<PatternMatch> matches = FindBone(bone, guess);
  matches.emplace_back();  // the bone may be hidden altogether
  std::optional<SkeletonGuess> best;
  for (const PatternMatch& match : matches) {
    if (static_cast<float>(marker_count - match.count) * kMissingMarkerCost >= bound) break;
    SkeletonGuess trial = guess;
    if (match.count > 0 && !PutBone(bone, match, trial)) continue;
    if (!GrowChildren(bone, bound, trial)) continue;
    bound = GetCost(trial, bone);
    best = std::move(trial);
  }
  if (best) guess = *std::move(best);
  return best.has_value();
}

bool SkeletonSearch::GrowChildren(int bone, float bound, SkeletonGuess& guess) {
  float cost = GetOwnCost(guess, bone);
  for (int child = bone + 1; child < rig_.GetLimbEnd(bone); child = rig_.GetLimbEnd(child)) {
    if (cost >= bound || !GrowLimb(child, bound - cost, guess)) return false;
    cost += GetCost(guess, child);
  }
  return GetCost(guess, bone) < bound;
}

// Every marker takes what lies nearest to where the posture has it.
void SkeletonSearch::Reassign(SkeletonGuess& guess) {
  std::vector<MarkerOffer> offers;
  for (int marker = 0; marker < rig_.GetMarkerCount(); ++marker) {
    int& assigned = guess.assignment[marker];
    const int before = std::exchange(assigned, kNoIndex);
    cloud_.ForEachNear(guess.posture.markers[marker], kLargestMarkerError,
                       [&](int measurement, float squared_distance) {
                         if (available_[measurement] || measurement == before) {
                           offers.push_back({squared_distance, &assigned, measurement});
                         }
                       });
  }
  AcceptNearestOffers(offers, cloud_);
  solver_.Solve(rig_, cloud_.GetSightings(guess.assignment), {}, kSearchIterations, guess.posture);
}

float SkeletonSearch::GetCost(const SkeletonGuess& guess, int limb) const {
  float cost = 0;
  for (int bone = limb; bone < rig_.GetLimbEnd(limb); ++bone) cost += GetOwnCost(guess, bone);
  return cost;
}

float SkeletonSearch::GetOwnCost(const SkeletonGuess& guess, int bone) const {
  float cost = 0;
  for (const int marker : rig_.GetMarkersOf(bone)) {
    const int measurement = guess.assignment[marker];
    cost += measurement == kNoIndex
                ? kMissingMarkerCost
                : (cloud_.GetPosition(measurement) - guess.posture.markers[marker]).SquaredLength();
  }
  if (bone == 0 || rig_.GetGuide(bone) == kNoIndex) return cost;
  const CVector3 turn = TurnBetween(rig_.GetBones()[bone].reference, guess.posture.rotations[bone]);
  return cost + kCostOfSquareRadian * turn.SquaredLength();
}

bool SkeletonSearch::IsConvincing(const SkeletonGuess& guess) const {
  const int count = CountAssigned(guess.assignment);
  const float squared_errors =
      GetSquaredErrors(cloud_.GetSightings(guess.assignment), guess.posture);
  return count >= GetAcquisitionCount(rig_) &&
         squared_errors <= static_cast<float>(count) * kLargestRmsError * kLargestRmsError;
}
