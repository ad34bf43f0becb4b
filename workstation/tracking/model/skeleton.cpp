/*
 * Keeps a model's bones, its markers and its links to other models in agreement. Bones stand in
 * one list with parents first, so a single pass works from the roots to the tips. A marker is held
 * twice, by its bone and by the model's list, and both must change together. LinkBone, RemoveBone,
 * InsertMarker and ForgetMarker make such changes and raise the structure version. Pose changes go
 * through all bones first and then call Refresh once. Methods call each other while holding the
 * lock, which works because it is recursive; the private helpers leave locking to their callers.
 */
#include "workstation/tracking/model/skeleton.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <mutex>
#include <utility>

#include "workstation/tracking/model/face_segment.h"

// Bones and markers that somebody still holds must not point here.
CSkeleton2::~CSkeleton2() { RemoveAllBones(); }

std::string CSkeleton2::GetName() const {
  std::lock_guard guard(lock_);
  return name_;
}

void CSkeleton2::SetName(std::string name) {
  std::lock_guard guard(lock_);
  name_ = std::move(name);
}

ModelRecordingOptions CSkeleton2::GetRecordingOptions() const {
  std::lock_guard guard(lock_);
  ModelRecordingOptions options = recording;
  // Changed in the returned copy only; a face template asks for the root frame whatever its own
  // setting says.
  options.root_frame = options.root_frame || IsFaceTemplate();
  return options;
}

std::shared_ptr<CSkeleton2> CSkeleton2::Clone() const {
  std::lock_guard guard(lock_);
  auto copy = std::make_shared<CSkeleton2>();
  copy->SetId(GetId());
  copy->name_ = name_;
  copy->enabled_ = IsEnabled();
  copy->retarget_scaled_ = IsRetargetScaled();
  copy->scale_ = scale_;
  copy->file_name = file_name;
  copy->marker_layout = marker_layout;
  copy->face_kind = face_kind;
  copy->face_settings = face_settings;
  copy->mesh_id = mesh_id;
  copy->mesh_path = mesh_path;
  copy->loaded_scale = loaded_scale;
  copy->symmetry = symmetry;
  copy->label_bone = label_bone;
  copy->editing = editing;
  copy->recording = recording;
  copy->attached_views = attached_views;

  // Nobody else knows the copy yet, so its own lock stays out of this.
  const auto copy_of = [&](const CBone2* bone) { return copy->GetBone(bones_.IndexOf(bone)); };
  // Bones are appended in the same order as here, so equal indices mean equal bones, and a parent
  // is already in the copy when its child looks for it.
  for (const auto& bone : bones_) {
    copy->LinkBone(bone->CloneAlone(), copy_of(bone->GetParent()));
    for (const auto& marker : bone->markers_) {
      copy_of(bone.get())->AppendMarker(marker->CloneBoneMarker());
    }
  }
  // The model's list has an order of its own, which the bones' lists don't show. Each marker's
  // place on its bone leads to its clone, so both lists of the copy share the same objects.
  for (const auto& marker : markers_) {
    const BoneMarkers& originals = marker->GetBone()->markers_;
    const auto place = std::ranges::find(originals, marker) - originals.begin();
    copy->markers_.push_back(copy_of(marker->GetBone())->markers_[place]);
  }
  // The markers were added without InsertMarker, which would have kept this number. It can't be
  // worked out from them either, as a deleted marker may have had a higher id.
  copy->highest_marker_id_ = highest_marker_id_;
  copy->marker_driven = marker_driven;
  copy->UpdateRestTips();
  return copy;
}

// --- Bones ---

CBone2* CSkeleton2::GetRootBone(int n) const {
  for (const auto& bone : bones_) {
    // Only roots count n down, because the test for a root comes first.
    if (bone->IsRoot() && n-- == 0) return bone.get();
  }
  return nullptr;
}

CMatrix4 CSkeleton2::GetRootMatrix() const {
  std::lock_guard guard(lock_);
  return GetBoneCount() > 0 ? GetBone(0)->GetWorldMatrix() : CMatrix4{};
}

CVector3 CSkeleton2::GetRootPosition() const { return GetRootMatrix().GetTranslation(); }

CBone2* CSkeleton2::AddBone(std::shared_ptr<CBone2> bone, CBone2* parent) {
  std::lock_guard guard(lock_);
  if (bone->GetId() == 0 || bones_.FindById(bone->GetId()) != nullptr) {
    bone->SetId(bones_.FindFreeId(bone->IsEndSite() ? -1 : 1));
  }
  LinkBone(bone, parent);
  return bone.get();
}

// The parent must already be in this model, and the id must be settled, as nothing is checked
// here. The links are set before UpdateTransform, so that it runs on a bone that has its parent.
void CSkeleton2::LinkBone(const std::shared_ptr<CBone2>& bone, CBone2* parent) {
  bone->owner_ = this;
  bone->parent_ = parent;
  if (parent != nullptr) parent->children_.push_back(bone.get());
  bone->UpdateTransform();
  bones_.Add(bone);
  ++structure_version_;
}

void CSkeleton2::RemoveBoneById(int32_t id) {
  std::lock_guard guard(lock_);
  if (CBone2* bone = bones_.FindById(id)) RemoveBone(*bone);
}

void CSkeleton2::RemoveBone(CBone2& bone) {
  // Children and markers go while the bone still has its owner and its place in the list.
  bone.RemoveChildren();
  bone.RemoveAllMarkers();
  if (bone.parent_ != nullptr) std::erase(bone.parent_->children_, &bone);
  bone.parent_ = nullptr;
  bone.owner_ = nullptr;

  std::erase_if(attached_views,
                [&](const AttachedView& view) { return view.bone_id == bone.GetId(); });
  // Keeps the label on the same bone when one before it goes: with label 5, removing bone 3 gives
  // 4. When the labelled bone itself goes, the label moves to the one before it; 0 stays 0. The
  // index has to be asked for before the bone leaves the list.
  if (label_bone > 0 && bones_.IndexOf(&bone) <= label_bone) --label_bone;
  // The list may hold the last reference, so the bone must not be touched after this.
  bones_.Remove(&bone);
  ++structure_version_;
}

void CSkeleton2::RemoveAllBones() {
  // The model's list is empty from here on, while the temporary keeps the markers alive for the
  // loop.
  for (const auto& marker : std::exchange(markers_, {})) marker->bone_ = nullptr;
  for (const auto& bone : bones_) {
    bone->owner_ = nullptr;
    bone->parent_ = nullptr;
    bone->children_.clear();
    bone->markers_.clear();
  }
  bones_.RemoveAll();
  marker_driven = false;
  ++structure_version_;
}

void CSkeleton2::SetMirrorBones() {
  std::lock_guard guard(lock_);
  for (const auto& bone : bones_) {
    const SegmentCode mirrored = MirroredSegment(bone->code);
    if (mirrored == SegmentCode::kNone) continue;
    // Each bone sets only its own side of the pair; its partner gets the other side when the loop
    // reaches it. Without a partner the earlier id stays.
    if (const CBone2* other = bones_.FindByCode(mirrored)) bone->mirror_bone_id = other->GetId();
  }
}

void CSkeleton2::SetBoneLevels(int layout) {
  using enum SegmentCode;
  // The bones of the left arm and leg stand for both sides.
  static constexpr SegmentCode kBones[] = {
      kHip,       kChest,    kHead,     kLeftShoulder, kLeftUpperArm, kLeftForearm, kLeftHand,
      kLeftThigh, kLeftShin, kLeftFoot, kLeftToes,     kLeftBreast,   kRightBreast};
  // The columns follow kBones, and columns left out at the end are 0. Limbs count twice: layout 40
  // has 4 + 3 + 3 on the trunk and head, 2 * (3 + 3 + 2 + 2 + 2) on the limbs and 3 + 3 on the
  // last two, which have no mirrored code.
  static const std::map<int, std::array<int32_t, std::size(kBones)>> kMarkersOfLayouts = {
      {28, {4, 3, 3, 2, 1, 1, 0, 1, 0, 3}},          {34, {4, 3, 3, 0, 3, 0, 3, 2, 2, 2}},
      {36, {4, 3, 3, 2, 2, 0, 3, 2, 2, 2}},          {38, {4, 3, 3, 0, 3, 0, 3, 2, 2, 3, 1}},
      {40, {4, 3, 3, 0, 3, 0, 3, 2, 2, 2, 0, 3, 3}}, {45, {5, 6, 4, 0, 3, 0, 3, 3, 3, 3}}};

  std::lock_guard guard(lock_);
  marker_layout = layout;
  // Cleared first, so that bones outside the table, and all bones under an unknown layout, end
  // with 0.
  for (const auto& bone : bones_) bone->expected_marker_count = 0;
  const auto markers = kMarkersOfLayouts.find(layout);
  if (markers == kMarkersOfLayouts.end()) return;
  for (size_t i = 0; i < std::size(kBones); ++i) {
    for (const SegmentCode code : {kBones[i], MirroredSegment(kBones[i])}) {
      // End sites have the code kNone too, so looking it up could find one of them.
      CBone2* const bone = code != kNone ? bones_.FindByCode(code) : nullptr;
      if (bone != nullptr) bone->expected_marker_count = markers->second[i];
    }
  }
}

int CSkeleton2::SetTrackCount(int32_t count) {
  std::lock_guard guard(lock_);
  for (const auto& bone : bones_) bone->tracked_frames = count;
  return GetBoneCount();
}

void CSkeleton2::SetMode(bool BoneEditModes::*mode, bool on) {
  std::lock_guard guard(lock_);
  for (const auto& bone : bones_) bone->modes.*mode = on;
}

void CSkeleton2::UpdateFaceSegments() {
  std::lock_guard guard(lock_);
  if (IsFaceTemplate()) UpdateRestTips();
}

void CSkeleton2::UpdateRestTips() {
  for (const auto& bone : bones_) {
    if (auto* segment = dynamic_cast<CFaceSegment*>(bone.get())) segment->UpdateRestTip();
  }
}

// --- Markers ---

int CSkeleton2::GetMarkerCount() const {
  std::lock_guard guard(lock_);
  return static_cast<int>(markers_.size());
}

CBoneMarker* CSkeleton2::GetMarker(int index) {
  std::lock_guard guard(lock_);
  return index >= 0 && index < std::ssize(markers_) ? markers_[index].get() : nullptr;
}

CBone2* CSkeleton2::GetMarkerBone(int index) {
  std::lock_guard guard(lock_);
  const CBoneMarker* marker = GetMarker(index);
  return marker != nullptr ? marker->GetBone() : nullptr;
}

// Takes no lock; the caller holds it for as long as the pointer is used.
CBoneMarker* CSkeleton2::FindMarkerById(int32_t id) const {
  const auto found = std::ranges::find(markers_, id, &CBoneMarker::GetId);
  return found != markers_.end() ? found->get() : nullptr;
}

int32_t CSkeleton2::FindUnusedMarkerId() const {
  std::lock_guard guard(lock_);
  // With ids 1 to 5 given out and 5 deleted, this is 6, whereas InsertMarker would choose 5 for a
  // marker that comes without an id.
  return highest_marker_id_ < kHighestMarkerId ? highest_marker_id_ + 1 : 0;
}

CBoneMarker* CSkeleton2::AddMarker(std::shared_ptr<CBoneMarker> marker, CBone2* bone,
                                   bool mark_changed) {
  std::lock_guard guard(lock_);
  CBoneMarker* added = InsertMarker(GetMarkerCount(), std::move(marker), bone);
  if (mark_changed) BumpReaders();
  return added;
}

CBoneMarker* CSkeleton2::InsertMarker(int index, std::shared_ptr<CBoneMarker> marker,
                                      CBone2* bone) {
  std::lock_guard guard(lock_);
  // A taken id is replaced without notice, so whoever needs a certain id must check it beforehand
  // or read it from the returned marker. With 1, 2 and 4 in use the new one is 3.
  if (marker->GetId() <= 0 || FindMarkerById(marker->GetId()) != nullptr) {
    int32_t id = 1;
    while (FindMarkerById(id) != nullptr) ++id;
    marker->SetId(id);
  }
  highest_marker_id_ = std::max(highest_marker_id_, marker->GetId());
  bone->AppendMarker(marker);
  // An index below 0 means the front. The place concerns only this list; on the bone the marker is
  // appended.
  markers_.insert(markers_.begin() + std::clamp(index, 0, GetMarkerCount()), marker);
  marker_driven = true;
  ++structure_version_;
  return marker.get();
}

// Its bone keeps it alive meanwhile.
void CSkeleton2::ForgetMarker(CBoneMarker& marker) {
  marker.AssignMarker(nullptr);
  marker.bone_ = nullptr;
  std::erase_if(markers_, [&](const auto& item) { return item.get() == &marker; });
  // With the last marker gone, numbering may start from 1 again.
  if (markers_.empty()) {
    marker_driven = false;
    highest_marker_id_ = 0;
  }
  ++structure_version_;
}

void CSkeleton2::ClearAssignedMarkers() {
  std::lock_guard guard(lock_);
  for (const auto& marker : markers_) marker->AssignMarker(nullptr);
}

void CSkeleton2::ReleaseMarkers() {
  std::lock_guard guard(lock_);
  for (const auto& bone : bones_) bone->RemoveAllMarkers();
}

// --- Pose and size ---

void CSkeleton2::Refresh() {
  std::lock_guard guard(lock_);
  // One pass is enough because parents come first. Views are told in a second pass, so that none
  // of them meets a model of which only some bones have moved.
  for (const auto& bone : bones_) bone->UpdateTransform(false);
  for (const auto& bone : bones_) bone->TellViews(false);
}

void CSkeleton2::ResetToReference() {
  std::lock_guard guard(lock_);
  for (const auto& bone : bones_) bone->TakeReferencePose(false);
  Refresh();
}

void CSkeleton2::ResetRootToReference() {
  std::lock_guard guard(lock_);
  if (CBone2* root = GetRootBone()) root->ResetToReference();
}

void CSkeleton2::CaptureReferencePose() {
  std::lock_guard guard(lock_);
  // Once a parent has the world's axes, its children's offsets are differences of world positions.
  for (const auto& bone : bones_) {
    // The order of the list matters: a parent has lost its base rotation before its child's offset
    // is kept.
    bone->SetBaseRotation({});
    bone->KeepOffsetForGood();
  }
  UpdateFaceSegments();
  BumpReaders();
}

void CSkeleton2::SetScale(float factor) {
  if (!std::isfinite(factor) || factor <= 0) return;
  std::lock_guard guard(lock_);
  // Offsets contain the present scale, so they grow by the ratio: from 1.2 to 0.9 it is 0.75. It
  // must be taken before the matrix is replaced.
  const float ratio = factor / GetScale();
  scale_ = CMatrix4::Scaling({factor, factor, factor});
  for (const auto& bone : bones_) bone->Rescale(ratio);
  Refresh();
  UpdateFaceSegments();
  BumpReaders();
}

float CSkeleton2::GetReferenceSize() const {
  std::lock_guard guard(lock_);
  const CBone2* const neck = bones_.FindByCode(SegmentCode::kNeck);
  const CBone2* const thigh = bones_.FindByCode(SegmentCode::kLeftThigh);
  const float legs = GetLegLength();
  // Legs above 0 also prove that the left thigh was found, which is why it is used below without a
  // test.
  if (neck == nullptr || legs <= 0) return 0;
  return legs + Distance(neck->GetReferenceMatrix().GetTranslation(),
                         thigh->GetReferenceMatrix().GetTranslation());
}

float CSkeleton2::GetLegLength() const {
  std::lock_guard guard(lock_);
  const CBone2* const thigh = bones_.FindByCode(SegmentCode::kLeftThigh);
  const CBone2* const foot = bones_.FindByCode(SegmentCode::kLeftFoot);
  if (thigh == nullptr || foot == nullptr) return 0;
  // A straight line between the two joints, so a knee bent in the reference pose makes it shorter.
  // The left leg stands for both.
  return Distance(thigh->GetReferenceMatrix().GetTranslation(),
                  foot->GetReferenceMatrix().GetTranslation());
}

float CSkeleton2::GetStandingHeight(const CBone2& bone) const {
  std::lock_guard guard(lock_);
  const CBone2* const foot = bones_.FindByCode(SegmentCode::kLeftFoot);
  if (foot == nullptr) return 0;
  // Taking heights from the ankle makes the result independent of where the reference pose stands.
  // At scale 1, with the ankle at 0.1 and the joint at 1.6, it is 1.6 - 0.1 + 0.076 = 1.576.
  const float ankle = foot->GetReferenceMatrix().GetTranslation().y;
  return bone.GetReferenceMatrix().GetTranslation().y - ankle + GetAnkleHeight();
}

void CSkeleton2::ScaleToReferenceSize(float size) {
  std::lock_guard guard(lock_);
  const float own_size = GetReferenceSize();
  // Size grows in proportion to scale: a model of size 1.2 at scale 0.8 reaches 1.5 at scale 1.5 *
  // 0.8 / 1.2 = 1.
  if (size > 0 && own_size > 0) SetScale(size * GetScale() / own_size);
}

// --- Retargeting ---

bool CSkeleton2::IsLinkedTo(const CSkeleton2& other) const {
  std::lock_guard guard(lock_);
  for (const auto& bone : bones_) {
    for (const BoneLink& link : bone->attached_bones_) {
      if (link.LeadsInto(other)) return true;
    }
  }
  return false;
}

void CSkeleton2::StopLeading(const CSkeleton2& other) {
  std::lock_guard guard(lock_);
  for (const auto& bone : bones_) {
    std::erase_if(bone->attached_bones_,
                  [&](const BoneLink& link) { return link.LeadsInto(other); });
  }
}

void CSkeleton2::StopRepeating(const CSkeleton2& other) {
  std::lock_guard guard(lock_);
  for (const auto& bone : bones_) {
    // Bones that repeat some third model keep their links.
    if (!bone->attached_to_.LeadsInto(other)) continue;
    bone->attached_to_ = {};
    bone->accumulates_drag = false;
    // Without markers of its own the model has nothing to follow, so the flag stays off.
    marker_driven = !markers_.empty();
  }
}

// Removes only this model's ends of the links, in both directions. The other model isn't changed,
// and each call takes and releases this model's lock by itself.
void CSkeleton2::ForgetSkeleton(const CSkeleton2& other) {
  StopLeading(other);
  StopRepeating(other);
}
