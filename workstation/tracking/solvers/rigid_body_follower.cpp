#include "workstation/tracking/solvers/rigid_body_follower.h"

#include <algorithm>
#include <limits>
#include <numbers>
#include <utility>

#include "workstation/tracking/solvers/pattern_search.h"

namespace {

// Metres.
constexpr float kRigidTolerance = 0.004F;    // of the distance between two markers
constexpr float kGoodRigidError = 0.002F;    // rms; with more a marker may be the wrong one
constexpr float kLargestRigidError = 0.01F;  // rms; with more it isn't the body
constexpr float kEqualErrors = 0.001F;       // fits that differ by less are as good as each other
constexpr float kNeighbourhood = 0.1F;       // what a body covers between two frames
constexpr float kAnywhere = std::numeric_limits<float>::infinity();

// Three markers of a larger body are soon matched by accident, so they must fit this well (metres
// rms), and lie where the body was or be there in so many searches in a row.
constexpr float kDoubtfulError = 0.001F;
constexpr int kSearchesToConfirm = 5;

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
  const auto best = FindBest(frame, is_sure_ ? kNeighbourhood : kAnywhere);
  if (!best || !best->is_sure) return;
  const auto count = static_cast<size_t>(CountAssigned(best->measurements));
  if (count > pairs.size() || (count == pairs.size() && best->error < error - kEqualErrors)) {
    Take(frame, *best);
  }
}

void RigidBodyFollower::Search(FrameAtHand& frame) {
  const auto best = FindBest(frame, kAnywhere);
  has_doubtful_match_ = best && !best->is_sure;
  if (best && best->is_sure) Take(frame, *best);
}

void RigidBodyFollower::SearchInDoubt(FrameAtHand& frame) {
  const int searches_before = std::exchange(doubtful_searches_, 0);
  if (!has_doubtful_match_) return;
  // Others may have taken it meanwhile.
  const auto best = FindBest(frame, kAnywhere);
  if (!best || best->error > kDoubtfulError) return;

  const CVector3& position = best->pose.position;
  const bool has_stayed = Distance(position, doubtful_position_) <= kNeighbourhood;
  doubtful_position_ = position;
  doubtful_searches_ = has_stayed ? searches_before + 1 : 1;
  if (doubtful_searches_ >= kSearchesToConfirm ||
      Distance(position, posture_.root_position) <= kNeighbourhood) {
    Take(frame, *best);
  }
}

std::optional<RigidBodyFollower::Candidate> RigidBodyFollower::FindBest(const FrameAtHand& frame,
                                                                        float radius) const {
  const MarkerCloud& cloud = frame.cloud;
  const std::span<const CVector3> pattern = rig_.GetPatternOf(0);
  const int size = static_cast<int>(pattern.size());
  const auto admits = [&](int, int measurement) {
    return IsAvailable(cloud, measurement) &&
           Distance(cloud.GetPosition(measurement), posture_.root_position) <= size_ + radius;
  };

  std::vector<Candidate> candidates;
  for (PatternMatch& match :
       FindPattern({pattern, kRigidTolerance, std::max(3, (size + 1) / 2), 0, admits}, cloud)) {
    const PointPairs pairs = GetMatchedPairs(pattern, match.measurements, cloud);
    const RigidPose pose = FitRigid(pairs);
    const float error = GetRmsError(pairs, pose);
    const std::optional<int> support = CountSupport(frame, pose);
    if (error > kRigidTolerance || !support) continue;  // a mirror image, for one
    const int count = match.count + *support;
    candidates.push_back(
        {std::move(match.measurements), count, count > 3 || count == size, pose, error});
  }
  if (candidates.empty()) return {};

  // Of fits that are alike, as those of a symmetric body are, the one that doesn't flip wins.
  // A body that has been away may well have been turned over meanwhile.
  const float flip_penalty = IsRecent(frame) ? kEqualErrors : kEqualErrors / 5;
  const auto rank = [&](const Candidate& candidate) {
    const bool flips =
        frame.settings.fix_flip && IsFlip(last_posture_.rotations[0], candidate.pose.rotation);
    return std::pair(-candidate.count, candidate.error + (flips ? flip_penalty : 0));
  };
  return *std::ranges::min_element(candidates, {}, rank);
}

void RigidBodyFollower::Take(FrameAtHand& frame, const Candidate& candidate) {
  Assignment assignment(rig_.GetMarkerCount(), kNoIndex);
  const std::span<const int> markers = rig_.GetMarkersOf(0);
  for (size_t i = 0; i < markers.size(); ++i) assignment[markers[i]] = candidate.measurements[i];
  Posture posture = posture_;
  posture.SetRoot(rig_, candidate.pose);
  is_sure_ = candidate.is_sure;
  doubtful_searches_ = 0;
  Adopt(frame, assignment, posture);
}
