/*
 * Works out once how a rig's bones and markers hang together, then answers solvers' questions from
 * those tables. A posture holds the root's place and the rotations relative to parents, and
 * derives all world places from them. Both rely on parents coming before their children: one pass
 * runs backwards to gather from limbs, the others run forwards to pass things down.
 */
#include "workstation/tracking/solvers/rig.h"

#include <algorithm>
#include <utility>

Rig::Rig(std::vector<Bone> bones, std::vector<Marker> markers)
    : bones_(std::move(bones)), markers_(std::move(markers)), links_(bones_.size()) {
  for (int marker = 0; marker < GetMarkerCount(); ++marker) {
    Links& links = links_[markers_[marker].bone];
    links.markers.push_back(marker);
    links.pattern.push_back(markers_[marker].offset);
  }
  // Backwards, so a bone's limb is complete before its parent takes it over. With parents -1, 0,
  // 1, 0 the limb ends become 4, 3, 3, 4. A bone's own markers win as guide, and among children
  // the first with a guide wins, because it writes last.
  for (int bone = GetBoneCount() - 1; bone >= 0; --bone) {
    Links& links = links_[bone];
    links.limb_end = std::max(links.limb_end, bone + 1);
    if (!links.markers.empty()) links.guide = bone;
    if (bone == 0) break;
    Links& parent = links_[GetParent(bone)];
    parent.limb_end = std::max(parent.limb_end, links.limb_end);
    if (links.guide != kNoIndex) parent.guide = links.guide;
  }
  for (int bone = 1; bone < GetBoneCount(); ++bone) {
    const int parent = GetParent(bone);
    links_[bone].support = GetMarkersOf(parent).empty() ? GetSupport(parent) : parent;
    int limb_count = 0;
    // Jumping from limb end to limb end visits the direct children only.
    for (int child = bone + 1; child < GetLimbEnd(bone); child = GetLimbEnd(child)) {
      limb_count += GetGuide(child) != kNoIndex;
    }
    links_[bone].has_soft_skin = GetMarkersOf(bone).size() >= 3 && limb_count == 1;
  }
}

// The root has no parent to give it a joint, so it needs three even if it carries fewer.
int Rig::GetNeededCount(int bone) const {
  return bone == 0 ? 3 : std::min(3, static_cast<int>(GetMarkersOf(bone).size()));
}

bool Rig::IsBareCollarBone(int bone) const {
  const int guide = GetGuide(bone);
  const int parent = GetParent(bone);
  return GetMarkersOf(bone).empty() && guide != kNoIndex && HasSoftSkin(guide) && parent > 0 &&
         !HasSoftSkin(parent);
}

int Rig::CountSeen(int bone, const Sightings& sightings) const {
  int count = 0;
  for (const int marker : GetMarkersOf(bone)) count += sightings[marker].has_value();
  return count;
}

// A bone without markers is judged by its guide's count, not by its own needed count of 0, which
// would always be met.
bool Rig::IsDetermined(int bone, const Sightings& sightings) const {
  const int guide = GetGuide(bone);
  return guide != kNoIndex && CountSeen(guide, sightings) >= GetNeededCount(guide);
}

PointPairs Rig::GetPairs(int bone, const Sightings& sightings) const {
  PointPairs pairs;
  pairs.reserve(GetMarkersOf(bone).size());
  for (const int marker : GetMarkersOf(bone)) {
    if (sightings[marker]) pairs.push_back({markers_[marker].offset, *sightings[marker]});
  }
  return pairs;
}

Posture::Posture(const Rig& rig) : bones(rig.GetBoneCount()), markers(rig.GetMarkerCount()) {
  for (const Rig::Bone& bone : rig.GetBones()) rotations.push_back(bone.reference);
  Update(rig);
}

void Posture::Update(const Rig& rig) {
  bones[0] = {rotations[0], root_position};
  for (int i = 1; i < rig.GetBoneCount(); ++i) {
    const Rig::Bone& bone = rig.GetBones()[i];
    const RigidPose& parent = bones[bone.parent];
    bones[i] = {QuaternionProduct(rotations[i], parent.rotation), parent.ToWorld(bone.offset)};
  }
  for (int i = 0; i < rig.GetMarkerCount(); ++i) {
    const Rig::Marker& marker = rig.GetMarkers()[i];
    markers[i] = bones[marker.bone].ToWorld(marker.offset);
  }
}

void Posture::SetWorldRotation(const Rig& rig, int bone, const CQuaternion& rotation) {
  const CQuaternion parent = bone == 0 ? CQuaternion{} : bones[rig.GetParent(bone)].rotation;
  // Undoes the parent's rotation as of the last Update, so the posture must be up to date. The
  // bones below keep their rotations relative to their parents and swing along.
  rotations[bone] = QuaternionProduct(rotation, parent.Conjugate());
  rotations[bone].Normalize();
  Update(rig);
}

void Posture::SetRoot(const Rig& rig, const RigidPose& pose) {
  // Set first, because the call below updates everything from it.
  root_position = pose.position;
  SetWorldRotation(rig, 0, pose.rotation);
}

float GetSquaredErrors(const Sightings& sightings, const Posture& posture) {
  float sum = 0;
  for (size_t i = 0; i < sightings.size(); ++i) {
    if (sightings[i]) sum += (*sightings[i] - posture.markers[i]).SquaredLength();
  }
  return sum;
}
