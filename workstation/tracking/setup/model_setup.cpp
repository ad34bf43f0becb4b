/*
 * Fits skeletons to a frame of a performer in T-pose and hangs the frame's markers on the bones.
 * IdentifyTPoseMarkers sorts the markers into TPoseGroups, a fit gives the pose, and DressSkeleton
 * comes last, because a marker's offset is measured from where its bone stands at that moment.
 * These steps can be taken by separate calls, with the same layout for one skeleton, whereas
 * MakeSkeleton takes them all at once. Rigid bodies need no pose and are placed at the centroid of
 * their markers.
 */
#include "workstation/tracking/setup/model_setup.h"

#include <algorithm>
#include <mutex>

#include "workstation/tracking/files/skeleton_template.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/setup/skeleton_fit.h"

namespace {

// Replaces the markers of a bone by the group's but for one. Nothing happens when the skeleton has
// no such bone or the layout no such group.
void DressBone(CSkeleton2& skeleton, SegmentCode code, const C3DMarkerSet& group,
               int left_out = -1) {
  CBone2* bone = skeleton.GetBones().FindByCode(code);
  if (bone == nullptr || group.GetCount() == 0) return;
  C3DMarkerSet worn;
  // Works on a copy, so the caller's group stays whole when a marker is left out. The old markers
  // go before the new ones come, so dressing a bone twice doesn't double them.
  worn.AssignRange(group);
  if (left_out >= 0) worn.RemoveAt(left_out);
  bone->RemoveAllMarkers();
  AddMarkersToBone(*bone, worn);
}

// For the limbs of one side.
class LimbDresser {
 public:
  // Refers to the skeleton and the groups, which must outlive it. Only layout 28 has markers to
  // leave out: the first of the arm, and the second of the upper arm and of the thigh.
  LimbDresser(CSkeleton2& skeleton, const TPoseGroups& groups, bool left)
      : skeleton_(skeleton),
        has_setup_markers_(groups.layout == 28),
        side_(left ? groups.Left() : groups.Right()),
        left_(left) {}

  // Without the markers that are worn only for the setup.
  void DressArm() const {
    if (has_setup_markers_) {
      Dress(SegmentCode::kLeftShoulder, side_.arm, 0);
      Dress(SegmentCode::kLeftUpperArm, side_.upper_arm, 1);
      // The hand's markers go to the forearm here, which leaves no group for the hand. The hand
      // has to be emptied directly, since DressBone leaves a bone without a group as it is.
      Dress(SegmentCode::kLeftForearm, side_.hand);
      skeleton_.GetBones().FindByCode(OnThisSide(SegmentCode::kLeftHand))->RemoveAllMarkers();
      return;
    }
    Dress(SegmentCode::kLeftShoulder, side_.shoulder);
    Dress(SegmentCode::kLeftUpperArm, side_.upper_arm);
    Dress(SegmentCode::kLeftHand, side_.hand);
  }

  void DressLeg() const {
    Dress(SegmentCode::kLeftThigh, side_.thigh, has_setup_markers_ ? 1 : -1);
    if (!has_setup_markers_) Dress(SegmentCode::kLeftShin, side_.shin);
    Dress(SegmentCode::kLeftFoot, side_.foot);
    Dress(SegmentCode::kLeftToes, side_.toe);
  }

 private:
  // The dressing is written with the codes of the left side, and the right side takes the mirrored
  // ones, so a change there holds for both.
  SegmentCode OnThisSide(SegmentCode left) const { return left_ ? left : MirroredSegment(left); }
  void Dress(SegmentCode left, const C3DMarkerSet& group, int left_out = -1) const {
    DressBone(skeleton_, OnThisSide(left), group, left_out);
  }

  CSkeleton2& skeleton_;
  const bool has_setup_markers_;
  const TPoseSide& side_;
  const bool left_;
};

// In the order of the bones' codes, which thus is that of the skeleton's markers.
void DressSkeleton(CSkeleton2& skeleton, const TPoseGroups& groups) {
  // Held until the end, so nobody who takes this lock sees a half-dressed skeleton.
  // AddMarkersToBone locks the bone's owner again meanwhile, so the lock must allow that within
  // one thread.
  std::lock_guard guard(skeleton.GetLock());
  DressBone(skeleton, SegmentCode::kHip, groups.hip);
  DressBone(skeleton, SegmentCode::kChest, groups.back);
  DressBone(skeleton, SegmentCode::kHead, groups.head);
  const LimbDresser left(skeleton, groups, true);
  const LimbDresser right(skeleton, groups, false);
  left.DressArm();
  right.DressArm();
  left.DressLeg();
  right.DressLeg();
  const CBoneSet& bones = skeleton.GetBones();
  // Both or none: with only one of the two bones, neither is touched.
  if (bones.FindByCode(SegmentCode::kLeftBreast) != nullptr &&
      bones.FindByCode(SegmentCode::kRightBreast) != nullptr) {
    DressBone(skeleton, SegmentCode::kLeftBreast, groups.Left().side);
    DressBone(skeleton, SegmentCode::kRightBreast, groups.Right().side);
  }
  skeleton.BumpReaders();
}

// In the middle one of the skeleton's joints, so that a few which were moved by hand don't count.
// Metres. Both have the same bones.
float GapBetween(const CSkeleton2& one, const CSkeleton2& other) {
  std::vector<float> gaps;
  for (int i = 0; i < one.GetBoneCount(); ++i) {
    gaps.push_back(
        Distance(one.GetBone(i)->GetWorldPosition(), other.GetBone(i)->GetWorldPosition()));
  }
  // With gaps of 0.01, 0.2, 0.02 and 0.03, index 2 of the sorted order gives 0.03, and it doesn't
  // matter how far off the joint with 0.2 is. The skeleton needs at least one bone, or there is no
  // middle to read.
  const auto middle = gaps.begin() + std::ssize(gaps) / 2;
  std::ranges::nth_element(gaps, middle);
  return *middle;
}

// Whoever has fitted the skeleton may have looked at other frames since. Where it stands in this
// one, it stays as it is, with whatever was changed by hand. False when its build is another one.
bool StandInTPose(int layout, CSkeleton2& skeleton, const TPoseGroups& groups) {
  constexpr float kStandsIn = 0.03f;
  constexpr float kFits = 0.05f;
  // The fit runs on a copy, because the skeleton must stay untouched if it turns out to stand
  // right already.
  const std::shared_ptr<CSkeleton2> fitted = skeleton.Clone();
  if (FitSkeletonToTPose(layout, fitted.get(), groups) != TPoseResult::kFound) return false;
  std::lock_guard guard(skeleton.GetLock());
  if (GapBetween(skeleton, *fitted) <= kStandsIn) return true;
  for (int i = 0; i < skeleton.GetBoneCount(); ++i) {
    CBone2& bone = *skeleton.GetBone(i);
    // Only a root takes over the position. The other bones take just the rotation and so keep
    // their own lengths, and a fit with other lengths shows as a gap afterwards.
    if (bone.IsRoot()) bone.pose.SetPosition(fitted->GetBone(i)->GetPosition());
    bone.pose.SetRotation(fitted->GetBone(i)->GetRotation());
  }
  // The joints' world positions have to follow the new pose before they are compared. That pose
  // remains even when the gap exceeds 5 cm and the answer is false.
  skeleton.Refresh();
  skeleton.BumpReaders();
  return GapBetween(skeleton, *fitted) <= kFits;
}

// Measured from the markers on the toes, not from the floor, which the calibration may not know.
float ScaleOfPerformer(const C3DMarkerSet& markers) {
  constexpr float kToesToTopOfHead = 1.77f;  // metres, at a height of 1.8 m
  const auto height = [](const C3DMarkerSet::Marker& marker) { return marker->position.y; };
  // Toes at 0.05 m and a head at 1.643 m are 1.593 m apart, which gives a scale of 0.9. The set
  // must not be empty, since minmax needs an element.
  const auto [lowest, highest] = std::ranges::minmax(markers.GetAll(), {}, height);
  return (height(highest) - height(lowest)) / kToesToTopOfHead;
}

}  // namespace

std::shared_ptr<CSkeleton2> CreateWizardSkeleton(int layout) {
  auto skeleton = LoadSkeletonTemplate(layout == 38   ? SkeletonTemplate::kSkeletonWithToes
                                       : layout == 40 ? SkeletonTemplate::kSkeletonWithBreasts
                                                      : SkeletonTemplate::kSkeleton);
  skeleton->SetId(CSkeleton2::kWizardId);
  skeleton->SetTrackCount(1);
  skeleton->SetBoneLevels(layout);
  return skeleton;
}

// Fits the skeleton itself, so changes made by hand may be lost, while PutIntoTPose and
// AutoAssignMarkers fit a copy and take over no more than its pose.
TPoseResult FitTPose(int layout, CSkeleton2& skeleton, const C3DMarkerSet* frame,
                     std::span<const int32_t> selected_ids) {
  TPoseGroups groups;
  const TPoseResult result = IdentifyTPoseMarkers(layout, &skeleton, frame, &groups, selected_ids);
  return result == TPoseResult::kFound ? FitSkeletonToTPose(layout, &skeleton, groups) : result;
}

bool PutIntoTPose(int layout, CSkeleton2& skeleton, const C3DMarkerSet* frame,
                  std::span<const int32_t> selected_ids) {
  TPoseGroups groups;
  return IdentifyTPoseMarkers(layout, &skeleton, frame, &groups, selected_ids) ==
             TPoseResult::kFound &&
         StandInTPose(layout, skeleton, groups);
}

TPoseResult AutoAssignMarkers(int layout, CSkeleton2& skeleton, const C3DMarkerSet* frame,
                              std::span<const int32_t> selected_ids) {
  TPoseGroups groups;
  const TPoseResult result = IdentifyTPoseMarkers(layout, &skeleton, frame, &groups, selected_ids);
  if (result != TPoseResult::kFound) return result;
  // The fit may fail, or the joints may stay too far from it. Both are reported as a wrong height,
  // and the bones then keep the markers they had.
  if (!StandInTPose(layout, skeleton, groups)) return TPoseResult::kWrongHeight;
  DressSkeleton(skeleton, groups);
  return result;
}

void AddMarkersToBone(CBone2& bone, const C3DMarkerSet& group) {
  const auto guard = bone.LockOwner();
  const CMatrix4 bone_from_world = bone.GetWorldMatrix().Inverse();
  int number = 0;
  for (const C3DMarkerSet::Marker& marker : group.GetAll()) {
    // The numbers start from 1 in each call, in the order of the group, so the names on a bone
    // stay unique only if it was emptied before, as DressBone does.
    const std::string name = bone.GetName() + std::to_string(++number);
    // For an unturned bone at (0, 1, 0), a marker at (0.1, 1.2, 0) gets the offset (0.1, 0.2, 0).
    const CVector3 offset = TransformPoint(marker->position, bone_from_world);
    bone.GetOwner()->AddMarker(std::make_shared<CBoneMarker>(name, &bone, offset), &bone, false);
  }
  bone.SortMarkers();
}

std::shared_ptr<CSkeleton2> CreateRigidBody(const std::string& name, const C3DMarkerSet& markers) {
  // Two markers would leave the turn about the line between them open, so three are the least that
  // can fix a rotation.
  if (markers.GetCount() < 3) return nullptr;
  auto body = LoadSkeletonTemplate(SkeletonTemplate::kRigidBody);
  body->SetName(name);
  body->mesh_id = 0;
  body->SetTrackCount(1);
  CBone2& bone = *body->GetRootBone();
  bone.SetPosePosition(markers.GetCentroid());
  bone.Refresh();
  bone.AddBoneMarkers(markers);
  return body;
}

bool LieOnOneLine(const C3DMarkerSet& markers) {
  constexpr float kBesideLine = 0.01f;  // metres; with less, noise alone turns the body by degrees
  int one = 0;
  int other = 0;
  // The two markers that are farthest apart give the direction that noise turns least.
  markers.GetMaxPairDistance(&one, &other);
  const CVector3 end = markers.GetAt(one)->position;
  const CVector3 along = Normalized(markers.GetAt(other)->position - end);
  return std::ranges::all_of(markers.GetAll(), [&](const C3DMarkerSet::Marker& marker) {
    // `along` has unit length, so the length of the cross product is the marker's distance from
    // the line. A single marker 2 cm beside it is enough for the answer false.
    return Cross(marker->position - end, along).Length() < kBesideLine;
  });
}

MadeModel MakeSkeleton(const std::string& name, const C3DMarkerSet& frame) {
  constexpr int kLayout = 36;
  auto skeleton = CreateWizardSkeleton(kLayout);
  skeleton->SetName(name);
  // With reflections in the room, the height has to wait until the performer's markers are known.
  if (frame.GetCount() == kLayout) skeleton->SetScale(ScaleOfPerformer(frame));

  TPoseGroups groups;
  const TPoseResult result = IdentifyTPoseMarkers(kLayout, skeleton.get(), &frame, &groups);
  // A wrong number gets a message of its own that tells how many markers were seen, which helps
  // more than the general one below.
  if (result == TPoseResult::kWrongMarkerCount) {
    return {nullptr, "A skeleton is made from 36 markers, but " + std::to_string(frame.GetCount()) +
                         " are seen."};
  }
  if (result != TPoseResult::kFound) {
    return {nullptr, "The markers show no T-pose (" + std::string(TPoseResultText(result)) + ")."};
  }

  // Once the groups are known, reflections no longer count. In a T-pose the head and the feet hold
  // the highest and the lowest markers, so these groups suffice for the height, which replaces the
  // first estimate before the fit.
  C3DMarkerSet head_and_feet;
  for (const C3DMarkerSet* group : {&groups.head, &groups.d.foot, &groups.e.foot}) {
    head_and_feet.AddMarkers(*group);
  }
  skeleton->SetScale(ScaleOfPerformer(head_and_feet));
  FitSkeletonToTPose(kLayout, skeleton.get(), groups);
  DressSkeleton(*skeleton, groups);
  return {skeleton, {}};
}

MadeModel MakeRigidBody(const std::string& name, const C3DMarkerSet& frame) {
  if (auto body = CreateRigidBody(name, frame)) return {body, {}};
  // CreateRigidBody returns null only for fewer than 3 markers, and this message relies on that.
  // Another reason for null there would need its own text here.
  return {nullptr, "A rigid body is made from at least 3 markers, but " +
                       std::to_string(frame.GetCount()) +
                       (frame.GetCount() == 1 ? " is seen." : " are seen.")};
}
