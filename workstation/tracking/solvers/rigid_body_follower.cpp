#include "workstation/tracking/solvers/rigid_body_follower.h"

#include <algorithm>
#include <limits>
#include <numbers>
#include <utility>

#include "workstation/tracking/solvers/found.h"
#include "workstation/tracking/solvers/pattern_search.h"

namespace {

// Metres.
constexpr float kRigidTolerance = 0.004F;    // of the distance between two markers
constexpr float kGoodRigidError = 0.002F;    // rms; with more a marker may be the wrong one
constexpr float kLargestRigidError = 0.01F;  // rms; with more it isn't the body
constexpr float kEqualErrors = 0.001F;       // fits that differ by less are as good as each other
constexpr float kNeighbourhood = 0.1F;       // what a body covers between two frames
// Square metres of merit. Bodies of one build are told apart by where they were, which never counts
// as much as a marker.
constexpr float kCostOfWay = 3e-4F;  // for each metre
constexpr float kFarthestWay = 2;    // metres
// Those who wear one cap are told apart by their faces, of which two markers more or less say
// nothing.
constexpr float kMeritOfSupport = 5e-5F;
constexpr float kAnywhere = std::numeric_limits<float>::infinity();

bool IsFlip(const CQuaternion& before, const CQuaternion& after) {
  return TurnBetween(before, after).Length() > std::numbers::pi_v<float> / 2;
}

}  // namespace

RigidBodyFollower::RigidBodyFollower(const Rig& rig, const RigidPose& root)
    : Follower(rig, root, {rig.GetMarkersOf(0).begin(), rig.GetMarkersOf(0).end()}) {
  for (const CVector3& offset : rig.GetPatternOf(0)) size_ = std::max(size_, offset.Length());
}

PointPairs RigidBodyFollower::GetPairs(const MarkerCloud& cloud) const {
  return rig_.GetPairs(0, cloud.GetSightings(assignment_));
}

void RigidBodyFollower::Solve(const FrameAtHand& frame) {
  const PointPairs pairs = GetPairs(frame.cloud);
  RigidPose pose = FitRigid(pairs);
  const CQuaternion& before = last_posture_.rotations[0];
  if (frame.settings.fix_flip && IsFlip(before, pose.rotation)) {
    const RigidPose kept = FitPosition(pairs, before);
    if (GetRmsError(pairs, kept) <= GetRmsError(pairs, pose) + kEqualErrors) pose = kept;
  }
  posture_.SetRoot(rig_, pose);
}

void RigidBodyFollower::Verify(FrameAtHand& frame) {
  while (DropOutlier(frame.cloud)) Fit(frame);
  if (GetRmsError(GetPairs(frame.cloud), posture_.bones[0]) > kLargestRigidError) Lose(frame);
}

// A stray point near a hidden marker drags the whole body along, and so hides among the errors of
// the others. It shows when the rest fits much better without it.
bool RigidBodyFollower::DropOutlier(const MarkerCloud& cloud) {
  const PointPairs pairs = GetPairs(cloud);
  const float error = GetRmsError(pairs, posture_.bones[0]);
  if (pairs.size() <= 3 || error <= kGoodRigidError) return false;

  int outlier = kNoIndex;
  float least_error = error > kLargestRigidError ? error : error / 2;
  for (const int marker : rig_.GetMarkersOf(0)) {
    const int measurement = std::exchange(assignment_[marker], kNoIndex);
    const PointPairs others = GetPairs(cloud);
    assignment_[marker] = measurement;
    if (measurement == kNoIndex) continue;
    const float error_without = GetRmsError(others, FitRigid(others));
    if (error_without < least_error) {
      least_error = error_without;
      outlier = marker;
    }
  }
  if (outlier != kNoIndex) assignment_[outlier] = kNoIndex;
  return outlier != kNoIndex;
}

void RigidBodyFollower::Repair(FrameAtHand& frame) {
  const PointPairs pairs = GetPairs(frame.cloud);
  const float error = GetRmsError(pairs, posture_.bones[0]);
  const bool is_whole = pairs.size() == rig_.GetMarkersOf(0).size();
  is_sure_ = is_sure_ || pairs.size() > 3;
  if (is_whole && error <= kGoodRigidError) return;

  // A body that is half hidden must not jump to its twin across the room.
  const std::vector<Match> matches = FindMatches(frame, is_sure_ ? kNeighbourhood : kAnywhere);
  if (matches.empty()) return;
  const Candidate best = MakeCandidate(frame, matches.front());
  if (!best.proof.IsImmediate()) return;
  const auto count = static_cast<size_t>(CountAssigned(best.assignment));
  if (count > pairs.size() ||
      (count == pairs.size() && matches.front().error < error - kEqualErrors)) {
    RigidBodyFollower::Take(frame, best);
  }
}

std::vector<Candidate> RigidBodyFollower::Search(const FrameAtHand& frame) {
  constexpr size_t kMostCandidates = 3;
  std::vector<Candidate> candidates;
  for (const Match& match : FindMatches(frame, kAnywhere)) {
    candidates.push_back(MakeCandidate(frame, match));
    if (candidates.size() == kMostCandidates) break;
  }
  return candidates;
}

Follower::LongSearch RigidBodyFollower::PlanSearch(const FrameAtHand& /*frame*/) const {
  return [copy = *this](const FrameAtHand& frame) mutable { return copy.Search(frame); };
}

// Its markers may have gone on, lost each other or become others' meanwhile.
std::optional<Candidate> RigidBodyFollower::Renew(const FrameAtHand& frame, Candidate candidate) {
  const std::optional<Candidate> present = Follower::Renew(frame, std::move(candidate));
  if (!present) return {};
  Assignment measurements;
  for (const int marker : rig_.GetMarkersOf(0)) {
    measurements.push_back(present->assignment[marker]);
  }
  if (CountAssigned(measurements) < 3) return {};
  const std::optional<Match> match = MakeMatch(frame, std::move(measurements));
  if (!match) return {};
  return MakeCandidate(frame, *match);
}

std::vector<RigidBodyFollower::Match> RigidBodyFollower::FindMatches(const FrameAtHand& frame,
                                                                     float radius) const {
  const MarkerCloud& cloud = frame.cloud;
  const std::span<const CVector3> pattern = rig_.GetPatternOf(0);
  const int size = static_cast<int>(pattern.size());
  const auto admits = [&](int, int measurement) {
    return IsAvailable(cloud, measurement) &&
           Distance(cloud.GetPosition(measurement), posture_.root_position) <= size_ + radius;
  };

  // The fullest may all be accidents, as three markers with a stray where a mirror shows the
  // fourth. The body itself then has one marker less.
  std::vector<Match> matches;
  PatternQuery query{pattern, kRigidTolerance, std::max(3, (size + 1) / 2), 0, admits, size};
  while (matches.empty() && query.most_count >= query.least_count) {
    std::vector<PatternMatch> found = FindPattern(query, cloud);
    if (found.empty()) break;
    query.most_count = found.front().count - 1;
    for (PatternMatch& match : found) {
      auto fit = MakeMatch(frame, std::move(match.measurements));
      if (fit) matches.push_back(*std::move(fit));
    }
  }

  // Of fits that are alike, as those of a symmetric body are, the one that doesn't flip wins.
  // A body that has been away may well have been turned over meanwhile.
  const float flip_penalty = IsRecent(frame) ? kEqualErrors : kEqualErrors / 5;
  const auto rank = [&](const Match& match) {
    const bool flips =
        frame.settings.fix_flip && IsFlip(last_posture_.rotations[0], match.pose.rotation);
    return std::pair(-match.count, match.error + (flips ? flip_penalty : 0));
  };
  std::ranges::stable_sort(matches, {}, rank);
  return matches;
}

std::optional<RigidBodyFollower::Match> RigidBodyFollower::MakeMatch(
    const FrameAtHand& frame, Assignment measurements) const {
  const PointPairs pairs = GetMatchedPairs(rig_.GetPatternOf(0), measurements, frame.cloud);
  const RigidPose pose = FitRigid(pairs);
  const float error = GetRmsError(pairs, pose);
  if (error > kRigidTolerance) return {};  // a mirror image, for one
  const std::optional<int> support = CountSupport(frame, pose);
  if (!support) return {};
  return Match{std::move(measurements), static_cast<int>(pairs.size()) + *support, pose, error};
}

Candidate RigidBodyFollower::MakeCandidate(const FrameAtHand& frame, const Match& match) const {
  const std::span<const int> markers = rig_.GetMarkersOf(0);
  Candidate candidate{Assignment(rig_.GetMarkerCount(), kNoIndex), posture_};
  for (size_t i = 0; i < markers.size(); ++i) {
    candidate.assignment[markers[i]] = match.measurements[i];
  }
  candidate.posture.SetRoot(rig_, match.pose);
  const float way = HasBeenFound() ? Distance(match.pose.position, last_posture_.root_position) : 0;
  const int own_count = CountAssigned(match.measurements);
  candidate.merit =
      static_cast<float>(own_count) * (kMissingMarkerCost - match.error * match.error) +
      static_cast<float>(match.count - own_count) * kMeritOfSupport -
      kCostOfWay * std::min(way, kFarthestWay);
  candidate.proof = GetProofOfBody({
      .count = match.count,
      .size = static_cast<int>(markers.size()),
      .error = match.error,
      .strangers = CountStrangers(frame.cloud, match),
      .is_at_last_place = HasBeenFound() && way <= kNeighbourhood,
  });
  return candidate;
}

int RigidBodyFollower::CountStrangers(const MarkerCloud& cloud, const Match& match) const {
  constexpr float kAround = 0.4F;  // metres from its farthest marker
  int count = 0;
  cloud.ForEachNear(match.pose.position, size_ + kAround, [&](int measurement, float) {
    count += cloud.IsFree(measurement) && std::ranges::count(match.measurements, measurement) == 0;
  });
  return count;
}

void RigidBodyFollower::Take(FrameAtHand& frame, const Candidate& candidate) {
  is_sure_ = candidate.proof.IsImmediate();
  Follower::Take(frame, candidate);
}
