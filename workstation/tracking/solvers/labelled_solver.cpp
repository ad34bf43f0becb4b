#include "workstation/tracking/solvers/labelled_solver.h"

#include <algorithm>
#include <map>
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

  std::optional<Posture> Solve(int frame) {
    const Sightings sightings = GetSightings(frame);
    Posture start(rig_);
    std::vector<JointPull> pulls = ListRestPulls();
    bool is_placed = rig_.IsDetermined(0, sightings);
    if (!is_placed) {
      if (const auto root = Bridge(0, frame)) {
        start.root_position = root->position;
        start.rotations[0] = root->rotation;
        pulls.push_back({0, root->rotation, kRestPullWeight});
        is_placed = true;
      }
    }
    const auto is_seen = [](const auto& sighting) { return sighting.has_value(); };
    if (!is_placed && !(is_jointed_ && std::ranges::any_of(sightings, is_seen))) return {};

    for (JointPull& pull : pulls) {
      if (pull.bone == 0 || rig_.IsDetermined(pull.bone, sightings)) continue;
      if (const auto joint = Bridge(pull.bone, frame)) {
        start.rotations[pull.bone] = pull.rotation = joint->rotation;
      }
    }
    start.Update(rig_);
    return SolveFrom(std::move(start), sightings, pulls);
  }

 private:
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

  // The bone's rotation in its parent's frame, and the root's position.
  std::optional<RigidPose> Bridge(int bone, int frame) {
    std::optional<int> before = FindDeterminingFrame(bone, frame, -1);
    std::optional<int> after = FindDeterminingFrame(bone, frame, 1);
    if (!before && !after) return {};
    const float fraction =
        before && after ? static_cast<float>(frame - *before) / static_cast<float>(*after - *before)
                        : 0;
    const Posture& from = SolveAlone(before ? *before : *after);
    const Posture& to = SolveAlone(after ? *after : *before);
    return RigidPose{QuaternionSlerp(from.rotations[bone], to.rotations[bone], fraction),
                     Lerp(from.root_position, to.root_position, fraction)};
  }

  std::optional<int> FindDeterminingFrame(int bone, int frame, int step) const {
    const int guide = rig_.GetGuide(bone);
    if (guide == kNoIndex) return {};
    for (int distance = 1; distance <= kLongestBridge; ++distance) {
      const int other = frame + step * distance;
      if (step < 0 ? other < 0 : other >= take_.frame_count) break;
      const auto count = std::ranges::count_if(rig_.GetMarkersOf(guide), [&](int marker) {
        return take_.get_sample(marker, other).has_value();
      });
      if (count >= rig_.GetNeededCount(guide)) return other;
    }
    return {};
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
  std::map<int, Posture> solved_alone_;  // by frame, without a look at others
};

}  // namespace

std::optional<Posture> SolveLabelledFrame(const Rig& rig, bool is_jointed, const LabelledTake& take,
                                          int frame) {
  return LabelledSolver(rig, is_jointed, take).Solve(frame);
}
