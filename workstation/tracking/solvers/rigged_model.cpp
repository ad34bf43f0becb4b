/*
 * Copies a model's first bone tree and its markers into a rig, and writes each solved frame back
 * into the model. Bones and markers are kept in the rig's order, so one index serves the rig, the
 * posture and the measurements. In a frame the markers are assigned first, then poses are set and
 * the model is refreshed, and last come the counters, errors and control points that depend on
 * them. A jointed model takes rotations from the posture, whereas a face takes only its root from
 * there and has its segments posed from their markers.
 */
#include "workstation/tracking/solvers/rigged_model.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/solvers/face_follower.h"
#include "workstation/tracking/solvers/skeleton_follower.h"

namespace {

// Positive counts are frames tracked in a row, negative ones frames lost in a row. From 5 it goes
// to 6 while tracked, but to -1 and then -2 when lost, and back to 1 when found. The clamp stops
// it at the limits instead of overflowing.
int32_t NextTrackCount(int32_t count, bool is_tracked) {
  constexpr int32_t kLongest = std::numeric_limits<int32_t>::max() - 1;
  return is_tracked ? std::clamp(count, 0, kLongest) + 1 : std::clamp(count, -kLongest, 0) - 1;
}

}  // namespace

bool RiggedModel::CanBeSolved(const CSkeleton2& model) {
  return model.IsEnabled() && model.marker_driven && model.GetBoneCount() > 0;
}

// MakeRig fills the lists of bones and markers and reads is_face_, so rig_ has to stay the last
// member declared.
RiggedModel::RiggedModel(CSkeleton2& model)
    : model_(model),
      structure_version_(model.GetStructureVersion()),
      is_face_(model.IsFaceTemplate()),
      rig_(MakeRig()) {}

Rig RiggedModel::MakeRig() {
  std::vector<Rig::Bone> bones;
  AddLimb(*model_.GetRootBone(), kNoIndex, bones);
  std::vector<Rig::Marker> markers;
  const BoneMarkers& all = model_.GetMarkers();
  for (int i = 0; i < std::ssize(all); ++i) {
    const auto bone = std::ranges::find(bones_, all[i]->GetBone());
    // A marker on a bone outside the first root's tree is left out. If that is the second of
    // three, the rig's markers 0 and 1 are the model's 0 and 2, which model_indices_ records.
    if (bone == bones_.end()) continue;
    markers.push_back({static_cast<int>(bone - bones_.begin()), all[i]->GetLocalPosition()});
    markers_.push_back(all[i].get());
    model_indices_.push_back(i);
  }
  return {std::move(bones), std::move(markers)};
}

// Adding a bone before its children, and each child's whole limb before the next child, gives the
// order that Rig requires.
void RiggedModel::AddLimb(CBone2& bone, int parent, std::vector<Rig::Bone>& bones) {
  const int index = static_cast<int>(bones.size());
  bones.push_back(Describe(bone, parent));
  bones_.push_back(&bone);
  for (CBone2* child : bone.GetChildren()) AddLimb(*child, index, bones);
}

Rig::Bone RiggedModel::Describe(const CBone2& bone, int parent) const {
  if (parent == kNoIndex) return {parent, {}, bone.reference.rotation};
  if (!is_face_) return {parent, bone.GetOffset(), bone.reference.rotation};
  constexpr float kMetresOfRestDistance = 0.1F;
  const float limit = bone.limits.max_rest_distance;
  // The reference offset is used because posing a face moves its bones, which must not look like
  // an edit to IsCurrent. A limit of 0.5 gives a reach of 0.05 m; a limit of 0 or less gives the
  // default radius.
  return {parent, bone.reference.offset, bone.reference.rotation,
          limit > 0 ? limit * kMetresOfRestDistance : kAssignmentRadius};
}

bool RiggedModel::IsCurrent() const {
  // Checked before the loops below follow the stored pointers, which belong to the structure of
  // that version.
  if (model_.GetStructureVersion() != structure_version_) return false;
  if (model_.IsFaceTemplate() != is_face_) return false;
  for (int i = 0; i < rig_.GetBoneCount(); ++i) {
    if (Describe(*bones_[i], rig_.GetParent(i)) != rig_.GetBones()[i]) return false;
  }
  return std::ranges::equal(markers_, rig_.GetMarkers(), {}, &CBoneMarker::GetLocalPosition,
                            &Rig::Marker::offset);
}

bool RiggedModel::IsJointed() const {
  // True if some marker sits on a bone other than the root. A rig without markers thus counts as a
  // rigid body.
  return !is_face_ && std::ssize(rig_.GetMarkersOf(0)) < rig_.GetMarkerCount();
}

std::unique_ptr<Follower> RiggedModel::MakeFollower() const {
  const RigidPose root{bones_[0]->pose.GetRotation(), bones_[0]->pose.GetPosition()};
  if (is_face_) return std::make_unique<FaceFollower>(rig_, root);
  if (IsJointed()) return std::make_unique<SkeletonFollower>(rig_, root);
  return std::make_unique<RigidBodyFollower>(rig_, root);
}

int RiggedModel::Write(const Posture* posture, std::span<const C3DMarker* const> measured) {
  Sightings sightings(measured.size());
  int seen_count = 0;
  for (size_t i = 0; i < measured.size(); ++i) {
    markers_[i]->AssignMarker(measured[i]);
    if (measured[i] == nullptr) continue;
    sightings[i] = measured[i]->position;
    ++seen_count;
  }
  // A jointed model may have its three markers anywhere, but a rigid body or a face needs them on
  // the root. A face with two seen there and five on its segments isn't found.
  const bool is_found =
      posture != nullptr && (IsJointed() ? seen_count : rig_.CountSeen(0, sightings)) >= 3;

  if (posture != nullptr) {
    WritePosture(*posture);
    for (int bone = 1; is_face_ && is_found && bone < rig_.GetBoneCount(); ++bone) {
      PoseFaceSegment(bone, *posture, sightings);
    }
    // WriteFindings reads world poses and marker positions, so the new poses have to be worked in
    // before it.
    model_.Refresh();
  }
  int tracked_count = 0;
  for (int bone = 0; bone < rig_.GetBoneCount(); ++bone) {
    WriteFindings(bone, is_found, sightings);
    tracked_count += bones_[bone]->IsTracked() && !bones_[bone]->IsEndSite();
  }
  model_.BumpReaders();
  return tracked_count;
}

void RiggedModel::WritePosture(const Posture& posture) {
  bones_[0]->pose.SetPosition(posture.root_position);
  bones_[0]->pose.SetRotation(posture.rotations[0]);
  if (!IsJointed()) return;
  for (int bone = 1; bone < rig_.GetBoneCount(); ++bone) {
    // Bones of limbs without markers keep the pose they have, as nothing measured tells how they
    // stand.
    if (rig_.GetGuide(bone) != kNoIndex) bones_[bone]->pose.SetRotation(posture.rotations[bone]);
  }
}

void RiggedModel::RelaxFace() {
  for (size_t i = 1; is_face_ && i < bones_.size(); ++i) {
    bones_[i]->pose.SetPosition(bones_[i]->reference.offset);
    bones_[i]->pose.SetRotation(bones_[i]->reference.rotation);
  }
}

// The segment points at its markers' centroid and stretches to reach it. A hidden marker is taken
// to have moved as the others of the segment have.
void RiggedModel::PoseFaceSegment(int segment, const Posture& posture, const Sightings& sightings) {
  const PointPairs pairs = rig_.GetPairs(segment, sightings);
  // With nothing seen the segment keeps its last pose; RelaxFace is what returns it to rest.
  if (pairs.empty()) return;
  const RigidPose& at_rest = posture.bones[segment];
  CVector3 rest_centroid;  // in the segment's frame, as the next
  for (const CVector3& offset : rig_.GetPatternOf(segment)) rest_centroid += offset;
  rest_centroid = rest_centroid / static_cast<float>(rig_.GetPatternOf(segment).size());
  const CVector3 centroid =
      rest_centroid + at_rest.ToLocal(FitPosition(pairs, at_rest.rotation).position);

  CBone2& bone = *bones_[segment];
  const CQuaternion rotation =
      QuaternionProduct(QuaternionFromVectors(rest_centroid, centroid), bone.reference.rotation);
  // Leaving here keeps the old stretch too, so rotation and length stay from the same frame.
  if (!bone.AcceptsRotation(rotation)) return;
  bone.pose.SetRotation(rotation);

  CBone2* const tip = bone.GetFirstChild();
  // Markers centred on the joint itself give no length to compare with, and the division below
  // would be by zero.
  if (tip == nullptr || rest_centroid == CVector3{}) return;
  // A centroid at 2.5 cm that rests at 2 cm gives 1.25, which limits of 0.8 and 1.2 cut to 1.2.
  float stretch = centroid.Length() / rest_centroid.Length();
  const BoneLimits& limits = bone.limits;
  if (limits.lower_factor <= limits.upper_factor) {  // else nobody has set them
    stretch = std::clamp(stretch, limits.lower_factor, limits.upper_factor);
  }
  // Scaled from the reference offset, so stretches don't pile up from frame to frame.
  tip->pose.SetPosition(tip->reference.offset * stretch);
}

// Its parent's have been written.
void RiggedModel::WriteFindings(int index, bool is_found, const Sightings& sightings) {
  CBone2& bone = *bones_[index];
  const std::span<const int> markers = rig_.GetMarkersOf(index);
  const PointPairs pairs = rig_.GetPairs(index, sightings);
  // A bone without markers shares its parent's fate, which is why parents must be written first.
  if (index != 0 && markers.empty()) {
    bone.solved_count = bone.GetParent()->solved_count;
    bone.tracked_frames = bone.GetParent()->tracked_frames;
  } else {
    // A root without markers counts as one seen, so that it is tracked whenever the model is
    // found.
    const int seen_count = markers.empty() ? 1 : static_cast<int>(pairs.size());
    bone.solved_count = is_found ? seen_count : 0;
    bone.tracked_frames = NextTrackCount(bone.tracked_frames, bone.solved_count > 0);
  }
  const bool is_solved = bone.solved_count > 0;
  bone.rigid_body_error =
      is_solved && !pairs.empty()
          ? GetRmsError(pairs, {bone.GetWorldRotation(), bone.GetWorldPosition()})
          : 0;

  bone.solver_body.tracked_frames = bone.tracked_frames;
  // Emptied even for an unsolved bone, which would otherwise show the points of an earlier frame.
  bone.solver_body.control_points.clear();
  for (const int i : markers) {
    CBoneMarker& marker = *markers_[i];
    marker.solved_position.reset();
    if (!is_solved) continue;
    if (pairs.size() >= 3) marker.solved_position = marker.position;
    // A marker that wasn't seen stands in with its place on the model, so it shows no deviation.
    bone.solver_body.control_points.push_back(
        {sightings[i].has_value(), marker.position, sightings[i].value_or(marker.position)});
  }
}
