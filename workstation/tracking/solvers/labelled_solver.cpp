#include "workstation/tracking/solvers/labelled_solver.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "workstation/data/trajectories/track_stream.h"

namespace {

// It stops as soon as the posture stands still, which takes about five.
constexpr int kMostLabelledIterations = 30;
// Settles what the markers leave open, and shifts none of them by a tenth of a millimetre.
constexpr float kRestPullWeight = 1e-5F;
// Frames that are looked through on either side of a gap.
constexpr int kLongestBridge = 2000;
// Metres by which a marker sits elsewhere than the model has it: skin moves, and nobody wears
// markers to the millimetre.
constexpr float kMarkerMiss = 0.005F;
// Radians by which a joint turns from one frame to the next, and by which that changes.
constexpr float kJointSpeed = 0.03F;
constexpr float kJointSwing = 0.002F;
// Radians by which a joint is mostly away from its usual place. A collar bone hardly turns.
constexpr float kUsualTurn = 0.3F;
constexpr float kUsualCollarBoneTurn = 0.07F;
// Frames from one waypoint to the next. A joint doesn't turn so far meanwhile that it could be
// taken for one that is bent the other way.
constexpr int kWaypointStep = 8;
// Waypoints after which it no longer shows where the first of them began.
constexpr int kRunUp = 250;
// A frame with many gaps asks for some forty others, and the next one for nearly the same.
constexpr size_t kMostKeptFrames = 200;

// How far a joint may be from where it would be on the straight way between two frames.
float GetPlayBetween(int passed, int left) {
  const float swing = std::min(kJointSwing, kJointSpeed / static_cast<float>(passed + left));
  return swing * static_cast<float>(passed * left);
}

// How much a joint is held that may be away by this angle. With more, the markers that are seen
// would move it too little; with less, some millimetres of one would swing it to and fro.
float GetHold(float radians) { return kMarkerMiss * kMarkerMiss / (radians * radians); }

}  // namespace

LabelledSolver::LabelledSolver(const Rig& rig, bool is_jointed)
    : rig_(rig),
      is_jointed_(is_jointed),
      hidden_(rig.GetBoneCount()),
      undetermined_(rig.GetBoneCount()) {}

std::optional<Posture> LabelledSolver::Solve(std::span<const C3DTrackStream* const> tracks,
                                             int frame) {
  Watch(tracks);
  return SolveFrame(frame, true);
}

// Forgets what no longer holds.
void LabelledSolver::Watch(std::span<const C3DTrackStream* const> tracks) {
  tracks_ = tracks;
  frame_count_ = 0;
  std::vector<uint64_t> ids;
  for (const C3DTrackStream* const track : tracks) {
    ids.push_back(track != nullptr ? track->GetSamplesId() : 0);
    if (track != nullptr) frame_count_ = std::max(frame_count_, track->GetCount());
  }
  if (ids != samples_ids_) {
    samples_ids_ = std::move(ids);
    std::ranges::fill(hidden_, HiddenLimb{});
    std::ranges::fill(undetermined_, Silence{});
    solved_as_shown_.clear();
    checked_waypoints_ = 0;
  }
  if (solved_as_shown_.size() > kMostKeptFrames) solved_as_shown_.clear();
  if (solved_alone_.size() > kMostKeptFrames) solved_alone_.clear();
}

// Those frames that a hidden limb is guessed from don't look at others for theirs: they would ask
// each other for ever.
std::optional<Posture> LabelledSolver::SolveFrame(int frame, bool guesses_hidden_limbs) {
  const auto bridge = [&](int bone) -> std::optional<Expectation> {
    if (rig_.GetGuide(bone) == kNoIndex) return {};
    const bool is_hidden =
        guesses_hidden_limbs && is_jointed_ && (!HasBranches(bone) || CountSeen(bone, frame) == 0);
    return is_hidden ? BridgeHidden(bone, frame) : BridgeUndetermined(bone, frame);
  };
  const Sightings sightings = GetSightings(frame);
  Posture start(rig_);
  bool is_placed = rig_.IsDetermined(0, sightings);
  if (!is_placed) {
    if (const auto root = bridge(0)) {
      start.root_position = root->pose.position;
      start.rotations[0] = root->pose.rotation;
      is_placed = true;
    }
  }
  const auto is_seen = [](const auto& sighting) { return sighting.has_value(); };
  if (!is_placed && !(is_jointed_ && std::ranges::any_of(sightings, is_seen))) return {};

  return SolveWith(std::move(start), frame, sightings, [&](int bone) {
    const auto joint = bridge(bone);
    return joint ? *joint : GoOn(bone, frame);
  });
}

// Joints that the frame doesn't show begin where they are expected, and are held there.
template <typename Expect>
Posture LabelledSolver::SolveWith(Posture start, int frame, const Sightings& sightings,
                                  Expect expect) {
  std::vector<JointPull> pulls;
  for (const JointPull& at_rest : ListRestPulls()) {
    const int bone = at_rest.bone;
    if (IsJointShown(bone, frame)) {
      pulls.push_back(at_rest);
      continue;
    }
    const Expectation joint = expect(bone);
    start.rotations[bone] = joint.pose.rotation;
    const float usual_turn = IsCollarBone(bone) ? kUsualCollarBoneTurn : kUsualTurn;
    pulls.push_back({bone, joint.usual, GetHold(usual_turn)});
    pulls.push_back({bone, joint.pose.rotation, GetHold(joint.play)});
  }
  start.Update(rig_);
  return SolveFrom(std::move(start), sightings, pulls);
}

Posture LabelledSolver::SolveFrom(Posture posture, const Sightings& sightings,
                                  std::span<const JointPull> pulls) {
  // Since the hip was last seen, the body may have turned round.
  if (!rig_.IsDetermined(0, sightings)) TurnWithBody(sightings, posture);
  PlaceBone(rig_, sightings, 0, posture);
  if (!is_jointed_) return posture;
  for (int bone = 1; bone < rig_.GetBoneCount(); ++bone) {
    if (rig_.CountSeen(bone, sightings) == 2 && rig_.GetNeededCount(bone) == 3) {
      PlaceByTwoOfThree(bone, sightings, posture);
    } else {
      PlaceBone(rig_, sightings, bone, posture);
    }
  }
  solver_.Solve(rig_, sightings, pulls, kMostLabelledIterations, posture);
  ShareTwists(rig_, posture);
  return posture;
}

// With the chest, as an arm or a leg says little about it. What is between the two stands as
// expected.
void LabelledSolver::TurnWithBody(const Sightings& sightings, Posture& posture) const {
  for (int bone = 1; bone < rig_.GetBoneCount(); ++bone) {
    const PointPairs pairs = rig_.GetPairs(bone, sightings);
    if (pairs.size() < 3 || !HasBranches(bone)) continue;
    const RigidPose seen = FitRigid(pairs);
    const RigidPose& expected = posture.bones[bone];
    const CQuaternion turn = QuaternionProduct(expected.rotation.Conjugate(), seen.rotation);
    posture.SetRoot(rig_,
                    {QuaternionProduct(posture.rotations[0], turn),
                     seen.position - Rotated(expected.position - posture.root_position, turn)});
    return;
  }
}

// Two markers would turn the bone over where its joint isn't quite in its place. So a hand only
// goes along with the forearm, as a head does with the neck, and others point at the middle of the
// two.
void LabelledSolver::PlaceByTwoOfThree(int bone, const Sightings& sightings,
                                       Posture& posture) const {
  const int parent = rig_.GetParent(bone);
  if (rig_.GetMarkersOf(parent).empty() && !rig_.IsBareCollarBone(parent)) {
    const CQuaternion rotation = posture.rotations[bone];
    PlaceBone(rig_, sightings, bone, posture);
    posture.rotations[bone] = rotation;
    posture.Update(rig_);
    return;
  }
  const PointPairs pairs = rig_.GetPairs(bone, sightings);
  const PointPair middle{(pairs[0].local + pairs[1].local) / 2,
                         (pairs[0].world + pairs[1].world) / 2};
  posture.SetWorldRotation(rig_, bone, FitRotation({&middle, 1}, posture.bones[bone]).rotation);
}

const Posture& LabelledSolver::SolveAlone(int frame) {
  Sightings sightings = GetSightings(frame);
  const auto found = solved_alone_.find(frame);
  if (found != solved_alone_.end() && found->second.sightings == sightings) {
    return found->second.posture;
  }
  Posture posture = SolveFrom(Posture(rig_), sightings, ListRestPulls());
  SolvedFrame solved{std::move(sightings), std::move(posture)};
  return solved_alone_.insert_or_assign(frame, std::move(solved)).first->second.posture;
}

const Posture& LabelledSolver::SolveAsShown(int frame) {
  const auto found = solved_as_shown_.find(frame);
  if (found != solved_as_shown_.end()) return found->second;
  return solved_as_shown_.emplace(frame, *SolveFrame(frame, false)).first->second;
}

// --- What the take shows ---

std::optional<CVector3> LabelledSolver::GetSample(int marker, int frame) const {
  const C3DTrack* const sample = tracks_[marker] ? tracks_[marker]->GetTrack(frame) : nullptr;
  if (sample == nullptr || !std::isfinite(sample->position.SquaredLength())) return {};
  return sample->position;
}

Sightings LabelledSolver::GetSightings(int frame) const {
  Sightings sightings(rig_.GetMarkerCount());
  for (int i = 0; i < rig_.GetMarkerCount(); ++i) sightings[i] = GetSample(i, frame);
  return sightings;
}

std::vector<JointPull> LabelledSolver::ListRestPulls() const {
  std::vector<JointPull> pulls;
  for (int bone = 1; is_jointed_ && bone < rig_.GetBoneCount(); ++bone) {
    if (rig_.GetGuide(bone) == kNoIndex) continue;
    pulls.push_back({bone, rig_.GetBones()[bone].reference, kRestPullWeight});
  }
  return pulls;
}

// Whether the frame tells how the bone stands in its parent's frame. That takes the markers on both
// sides of the joint.
bool LabelledSolver::IsJointShown(int bone, int frame) const {
  const int support = rig_.GetSupport(bone);
  return IsDeterminedAt(rig_.GetGuide(bone), frame) &&
         (support == kNoIndex || IsDeterminedAt(support, frame));
}

bool LabelledSolver::IsDeterminedAt(int guide, int frame) const {
  const auto count = std::ranges::count_if(
      rig_.GetMarkersOf(guide), [&](int marker) { return GetSample(marker, frame).has_value(); });
  return count >= rig_.GetNeededCount(guide);
}

// How many markers of it the frame shows.
int LabelledSolver::CountSeen(int limb, int frame) const {
  int count = 0;
  for (int bone = limb; bone < rig_.GetLimbEnd(limb); ++bone) {
    for (const int marker : rig_.GetMarkersOf(bone)) count += GetSample(marker, frame).has_value();
  }
  return count;
}

// As the trunk, on which the arms and the head hang: they say little about it.
bool LabelledSolver::HasBranches(int limb) const {
  for (int bone = limb + 1; bone < rig_.GetLimbEnd(limb); ++bone) {
    if (rig_.GetParent(bone) != bone - 1) return true;
  }
  return false;
}

bool LabelledSolver::IsCollarBone(int bone) const {
  const int parent = rig_.GetParent(bone);
  return rig_.IsBareCollarBone(bone) ||
         (rig_.GetMarkersOf(bone).size() == 2 && parent > 0 && HasBranches(parent));
}

// --- Between other frames ---

// Of an arm or a leg that is hidden, or partly so, the nearest frames that show more of it know
// best how it stands. Those that determine it may be far away, as when a marker has fallen off.
std::optional<LabelledSolver::Expectation> LabelledSolver::BridgeHidden(int bone, int frame) {
  const int seen = CountSeen(bone, frame);
  auto& [count, silence] = hidden_[bone];
  if (count != seen) silence = {};
  count = seen;
  return Bridge(
      bone, frame, silence,
      [&](int other) { return CountSeen(bone, other) > seen || IsJointShown(bone, other); },
      [&](int other) -> const Posture& { return SolveAsShown(other); });
}

std::optional<LabelledSolver::Expectation> LabelledSolver::BridgeUndetermined(int bone, int frame) {
  return Bridge(
      bone, frame, undetermined_[bone], [&](int other) { return IsJointShown(bone, other); },
      [&](int other) -> const Posture& { return SolveAlone(other); });
}

// Between the nearest frames on both sides that qualify: the bone's rotation in its parent's frame,
// and the root's position. The frame itself doesn't qualify.
template <typename Qualifies, typename SolveOther>
std::optional<LabelledSolver::Expectation> LabelledSolver::Bridge(int bone, int frame,
                                                                  Silence& silence,
                                                                  Qualifies qualifies,
                                                                  SolveOther solve) {
  auto& [first, last] = silence;
  if (frame < first || frame > last) first = last = frame;
  const auto reaches_back = [&] { return first > 0 && frame - first < kLongestBridge; };
  const auto reaches_on = [&] { return last + 1 < frame_count_ && last - frame < kLongestBridge; };
  while (reaches_back() && !qualifies(first - 1)) --first;
  while (reaches_on() && !qualifies(last + 1)) ++last;
  if (!reaches_back() && !reaches_on()) return {};

  const int before = reaches_back() ? first - 1 : last + 1;
  const int after = reaches_on() ? last + 1 : first - 1;
  const float fraction =
      before < after ? static_cast<float>(frame - before) / static_cast<float>(after - before) : 0;
  const Posture& from = solve(before);
  const Posture& to = solve(after);
  const CQuaternion rotation = QuaternionSlerp(from.rotations[bone], to.rotations[bone], fraction);
  const float play = before < after ? GetPlayBetween(frame - before, after - frame)
                                    : kJointSpeed * static_cast<float>(std::abs(frame - before));
  return Expectation{
      {rotation, Lerp(from.root_position, to.root_position, fraction)}, rotation, play};
}

// --- From frame to frame ---

// Between the waypoints around the frame.
LabelledSolver::Expectation LabelledSolver::GoOn(int bone, int frame) {
  const int last = (frame_count_ - 1) / kWaypointStep;
  const int before = std::min(frame / kWaypointStep, last);
  const CQuaternion from = FollowTo(before).rotations[bone];
  const CQuaternion to = FollowTo(std::min(before + 1, last)).rotations[bone];
  const float fraction =
      static_cast<float>(frame % kWaypointStep) / static_cast<float>(kWaypointStep);
  return {{QuaternionSlerp(from, to, fraction), {}}, rig_.GetBones()[bone].reference, kJointSpeed};
}

// Waypoints don't look at later frames, so an edit leaves those before it as they are. Far from
// those that are known it begins anew, as nobody waits until an hour's take has been followed to
// its end.
const Posture& LabelledSolver::FollowTo(int waypoint) {
  const int first_sure = first_waypoint_ == 0 ? 0 : first_waypoint_ + kRunUp;
  if (waypoint < first_sure || waypoint > first_waypoint_ + checked_waypoints_ + 2 * kRunUp) {
    first_waypoint_ = std::max(waypoint - 2 * kRunUp, 0);
    waypoints_.clear();
    checked_waypoints_ = 0;
  }
  for (; first_waypoint_ + checked_waypoints_ <= waypoint; ++checked_waypoints_) {
    const int frame = (first_waypoint_ + checked_waypoints_) * kWaypointStep;
    Sightings sightings = GetSightings(frame);
    if (checked_waypoints_ < std::ssize(waypoints_)) {
      if (waypoints_[checked_waypoints_].sightings == sightings) continue;
      waypoints_.erase(waypoints_.begin() + checked_waypoints_, waypoints_.end());
    }
    const bool is_first = waypoints_.empty();
    const Posture last = is_first ? Posture(rig_) : waypoints_.back().posture;
    const float play =
        is_first ? std::numeric_limits<float>::infinity() : kJointSpeed * kWaypointStep;
    Posture posture = SolveWith(last, frame, sightings, [&](int bone) {
      return Expectation{{last.rotations[bone], {}}, rig_.GetBones()[bone].reference, play};
    });
    waypoints_.push_back({std::move(sightings), std::move(posture)});
  }
  return waypoints_[waypoint - first_waypoint_].posture;
}
