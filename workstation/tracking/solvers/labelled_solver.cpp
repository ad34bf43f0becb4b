#include "workstation/tracking/solvers/labelled_solver.h"

#include <algorithm>
#include <map>
#include <unordered_map>
#include <utility>
#include <vector>

#include "workstation/tracking/solvers/posture_solver.h"

namespace {

// It stops as soon as the posture stands still, which takes about five.
constexpr int kMostLabelledIterations = 30;
// Settles what the markers leave open, and shifts none of them by a tenth of a millimetre.
constexpr float kRestPullWeight = 1e-5F;
// Frames that are looked through on either side of a gap.
constexpr int kLongestBridge = 2000;

class LabelledSolver {
 public:
  LabelledSolver(const Rig& rig, bool is_jointed, const LabelledTake& take)
      : rig_(rig), is_jointed_(is_jointed), take_(take) {}

  std::optional<Posture> Solve(int frame) { return Solve(frame, true); }

 private:
  // Those frames that a hidden limb is guessed from don't look at others for theirs: they would ask
  // each other for ever.
  std::optional<Posture> Solve(int frame, bool guesses_hidden_limbs) {
    const auto bridge = [&](int bone) {
      const bool is_hidden = guesses_hidden_limbs && is_jointed_ && !ShowsLimb(bone, frame);
      return is_hidden ? BridgeHidden(bone, frame) : BridgeUndetermined(bone, frame);
    };
    const Sightings sightings = GetSightings(frame);
    Posture start(rig_);
    std::vector<JointPull> pulls = ListRestPulls();
    bool is_placed = rig_.IsDetermined(0, sightings);
    if (!is_placed) {
      if (const auto root = bridge(0)) {
        start.root_position = root->position;
        start.rotations[0] = root->rotation;
        pulls.push_back({0, root->rotation, kRestPullWeight});
        is_placed = true;
      }
    }
    const auto is_seen = [](const auto& sighting) { return sighting.has_value(); };
    if (!is_placed && !(is_jointed_ && std::ranges::any_of(sightings, is_seen))) return {};

    for (JointPull& pull : pulls) {
      if (pull.bone == 0 || IsJointShown(pull.bone, frame)) continue;
      if (const auto joint = bridge(pull.bone)) {
        start.rotations[pull.bone] = pull.rotation = joint->rotation;
      }
    }
    start.Update(rig_);
    return SolveFrom(std::move(start), sightings, pulls);
  }

  Sightings GetSightings(int frame) const {
    Sightings sightings(rig_.GetMarkerCount());
    for (int i = 0; i < rig_.GetMarkerCount(); ++i) sightings[i] = take_.get_sample(i, frame);
    return sightings;
  }

  std::vector<JointPull> ListRestPulls() const {
    std::vector<JointPull> pulls;
    for (int bone = 1; is_jointed_ && bone < rig_.GetBoneCount(); ++bone) {
      if (rig_.GetGuide(bone) == kNoIndex) continue;
      pulls.push_back({bone, rig_.GetBones()[bone].reference, kRestPullWeight});
    }
    return pulls;
  }

  Posture SolveFrom(Posture posture, const Sightings& sightings, std::span<const JointPull> pulls) {
    PlaceBone(rig_, sightings, 0, posture);
    if (!is_jointed_) return posture;
    for (int bone = 1; bone < rig_.GetBoneCount(); ++bone)
      PlaceBone(rig_, sightings, bone, posture);
    solver_.Solve(rig_, sightings, pulls, kMostLabelledIterations, posture);
    ShareTwists(rig_, posture);
    return posture;
  }

  // Of a limb that the frame doesn't show at all, the nearest frames that show anything know best
  // how it stands. Those that determine it may be far away, as when a marker has fallen off.
  std::optional<RigidPose> BridgeHidden(int bone, int frame) {
    return Bridge(
        bone, frame, [&](int other) { return ShowsLimb(bone, other); },
        [&](int other) -> const Posture& {
          const auto found = solved_as_shown_.find(other);
          if (found != solved_as_shown_.end()) return found->second;
          return solved_as_shown_.emplace(other, *Solve(other, false)).first->second;
        });
  }

  std::optional<RigidPose> BridgeUndetermined(int bone, int frame) {
    if (rig_.GetGuide(bone) == kNoIndex) return {};
    return Bridge(
        bone, frame, [&](int other) { return IsJointShown(bone, other); },
        [&](int other) -> const Posture& { return SolveAlone(other); });
  }

  // Between the nearest frames on both sides that qualify: the bone's rotation in its parent's
  // frame, and the root's position.
  template <typename Qualifies, typename SolveOther>
  std::optional<RigidPose> Bridge(int bone, int frame, Qualifies qualifies, SolveOther solve) {
    const auto find = [&](int step) -> std::optional<int> {
      for (int distance = 1; distance <= kLongestBridge; ++distance) {
        const int other = frame + step * distance;
        if (other < 0 || other >= take_.frame_count) break;
        if (qualifies(other)) return other;
      }
      return {};
    };
    const std::optional<int> before = find(-1);
    const std::optional<int> after = find(1);
    if (!before && !after) return {};
    const float fraction =
        before && after ? static_cast<float>(frame - *before) / static_cast<float>(*after - *before)
                        : 0;
    const Posture& from = solve(before ? *before : *after);
    const Posture& to = solve(after ? *after : *before);
    return RigidPose{QuaternionSlerp(from.rotations[bone], to.rotations[bone], fraction),
                     Lerp(from.root_position, to.root_position, fraction)};
  }

  // Whether the frame tells how the bone stands in its parent's frame. That takes the markers on
  // both sides of the joint.
  bool IsJointShown(int bone, int frame) const {
    const int support = rig_.GetSupport(bone);
    return IsDeterminedAt(rig_.GetGuide(bone), frame) &&
           (support == kNoIndex || IsDeterminedAt(support, frame));
  }

  bool IsDeterminedAt(int guide, int frame) const {
    const auto count = std::ranges::count_if(rig_.GetMarkersOf(guide), [&](int marker) {
      return take_.get_sample(marker, frame).has_value();
    });
    return count >= rig_.GetNeededCount(guide);
  }

  // Whether the frame shows any marker of it. All bones ask for the same frames.
  bool ShowsLimb(int limb, int frame) {
    std::vector<bool>& shown = shown_limbs_[frame];
    if (shown.empty()) {
      shown.resize(rig_.GetBoneCount());
      for (int marker = 0; marker < rig_.GetMarkerCount(); ++marker) {
        int bone = rig_.GetMarkers()[marker].bone;
        if (shown[bone] || !take_.get_sample(marker, frame)) continue;
        for (; bone != kNoIndex && !shown[bone]; bone = rig_.GetParent(bone)) shown[bone] = true;
      }
    }
    return shown[limb];
  }

  const Posture& SolveAlone(int frame) {
    auto found = solved_alone_.find(frame);
    if (found == solved_alone_.end()) {
      Posture posture = SolveFrom(Posture(rig_), GetSightings(frame), ListRestPulls());
      found = solved_alone_.emplace(frame, std::move(posture)).first;
    }
    return found->second;
  }

  const Rig& rig_;
  const bool is_jointed_;
  const LabelledTake& take_;
  PostureSolver solver_;
  // By frame.
  std::map<int, Posture> solved_alone_;     // without a look at others
  std::map<int, Posture> solved_as_shown_;  // but for what it hides
  std::unordered_map<int, std::vector<bool>> shown_limbs_;
};

}  // namespace

std::optional<Posture> SolveLabelledFrame(const Rig& rig, bool is_jointed, const LabelledTake& take,
                                          int frame) {
  return LabelledSolver(rig, is_jointed, take).Solve(frame);
}
