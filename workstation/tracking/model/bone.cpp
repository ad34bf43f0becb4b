/*
 * Keeps a tree of rigid bones in place: each bone holds a pose in its parent's frame, and from it
 * come a world matrix and marker positions, parents before children. The public setters of the
 * pose take the owner's lock, write the pose and end in Refresh, which recomputes what hangs on
 * the bone and then tells the views. Beside the pose stand a reference, a rest and a working pose,
 * and the build methods differ in which of these follow a change. A bone without an owner works
 * too, unlocked and at scale 1.
 */
#include "workstation/tracking/model/bone.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "workstation/data/scene/marker_set_3d.h"
#include "workstation/tracking/model/face_marker_names.h"
#include "workstation/tracking/model/face_segment.h"
#include "workstation/tracking/model/skeleton.h"

namespace {

// Metres; anything shorter has no direction.
constexpr float kShortestBone = 1e-6F;

// Mirrors in the plane x = 0. In a mirrored turn the part about x keeps its sense, while the parts
// about y and z reverse.
CVector3 OnOtherSide(const CVector3& offset) { return {-offset.x, offset.y, offset.z}; }
CQuaternion OnOtherSide(const CQuaternion& q) { return {q.x, -q.y, -q.z, q.w}; }

// From 0 to half a turn.
float AngleOfTurn(const CQuaternion& turn) {
  // A quaternion and its negative are the same turn, so the sign of w is dropped: w = -1 gives 0
  // and not a full turn.
  return 2 * std::atan2(CVector3{turn.x, turn.y, turn.z}.Length(), std::abs(turn.w));
}

// The part of a turn that is about the axis, up to half a turn either way.
float TwistOfTurn(const CQuaternion& turn, const CVector3& axis) {
  // Only the share of the vector part along the axis counts. Where w is negative the sign of that
  // share flips, which picks the equal quaternion with positive w and keeps the result between -pi
  // and pi.
  const float along = Dot({turn.x, turn.y, turn.z}, Normalized(axis));
  return 2 * std::atan2(turn.w < 0 ? -along : along, std::abs(turn.w));
}

}  // namespace

CBone2::CBone2(int32_t id, std::string name, const CVector3& offset, const CQuaternion& rotation)
    : CData(id), name_(std::move(name)) {
  SetAllPoses(offset, rotation);
}

// MakeEmpty is virtual, so the copy has the class of the original. The copy starts without owner,
// parent, views and drag, and its world matrix isn't copied, so it needs an UpdateTransform once
// it has its place.
std::shared_ptr<CBone2> CBone2::CloneAlone() const {
  std::shared_ptr<CBone2> copy = MakeEmpty();
  copy->SetId(GetId());
  copy->name_ = name_;
  copy->code = code;
  copy->mapped_code = mapped_code;
  copy->mirror_bone_id = mirror_bone_id;
  copy->pose = pose;
  copy->reference = reference;
  copy->rest = rest;
  copy->working = working;
  copy->rest_length = rest_length;
  copy->length_scale = length_scale;
  copy->limits = limits;
  copy->shape = shape;
  copy->modes = modes;
  copy->expected_marker_count = expected_marker_count;
  copy->tracked_frames = tracked_frames;
  return copy;
}

// Methods here call each other with the lock held, as ApplyRotation calls SetRotation and that
// calls Refresh, so it must be a lock that one thread can take repeatedly.
std::unique_lock<LockItem> CBone2::LockOwner() const {
  return owner_ != nullptr ? std::unique_lock(owner_->GetLock()) : std::unique_lock<LockItem>();
}

std::string CBone2::GetName() const {
  const auto guard = LockOwner();
  return name_;
}

void CBone2::SetName(std::string name) {
  const auto guard = LockOwner();
  name_ = std::move(name);
}

float CBone2::OwnerScale() const { return owner_ != nullptr ? owner_->GetScale() : 1.0F; }

void CBone2::MarkOwnerChanged() {
  if (owner_ != nullptr) owner_->BumpReaders();
}

// --- Links ---

CBone2* CBone2::GetMirrorBone() const {
  // A bone that names itself as its mirror counts as having none; otherwise a mirrored edit would
  // come back to the same bone.
  if (owner_ == nullptr || mirror_bone_id == GetId()) return nullptr;
  return owner_->GetBones().FindById(mirror_bone_id);
}

CBone2* CBone2::GetSymmetricBone(int32_t kind) const {
  return owner_ != nullptr && (owner_->symmetry & kind) != 0 ? GetMirrorBone() : nullptr;
}

// The child leaves its former parent's list first, so it never stands in two. Order matters: the
// first child in the list marks this bone's tip and gives its length.
void CBone2::AddChild(CBone2& child) {
  const auto guard = LockOwner();
  if (child.parent_ != nullptr) std::erase(child.parent_->children_, &child);
  child.parent_ = this;
  children_.push_back(&child);
}

void CBone2::RemoveChildren() {
  const auto guard = LockOwner();
  // The list is emptied before the walk, so nothing that RemoveBone does to it can disturb the
  // loop. The link to the parent is cut first because the bone may not outlive its removal.
  for (CBone2* child : std::exchange(children_, {})) {
    child->parent_ = nullptr;
    if (child->owner_ != nullptr) child->owner_->RemoveBone(*child);
  }
}

// The three models take turns with their locks.
void CBone2::AttachBone(CBone2& other) {
  // Such skeletons come from meshes, whose bones may have any codes or none.
  constexpr int kBonesOfForeignSkeleton = 25;
  if (owner_ == nullptr || other.owner_ == nullptr || other.owner_ == owner_) return;

  // Each lock is released before the next is taken, so two threads that attach models to each
  // other can't block one another. The former link is therefore carried out of the first block in
  // a local.
  BoneLink earlier;
  {
    const auto guard = other.LockOwner();
    earlier = std::exchange(other.attached_to_, {owner_->weak_from_this(), GetId()});
    other.accumulates_drag = other.IsRoot();
    other.drag = {};
    other.owner_->marker_driven = false;
    if (IsStandardSegment(code) && other.owner_->GetBoneCount() >= kBonesOfForeignSkeleton) {
      other.mapped_code = code;
    }
  }
  // The former source may be gone, and then there is nothing to undo. If it is this same bone, its
  // old entry goes here before the new one is added below, so the link isn't listed twice.
  if (const auto skeleton = earlier.skeleton.lock()) {
    std::lock_guard guard(skeleton->GetLock());
    if (CBone2* source = skeleton->GetBones().FindById(earlier.bone_id)) {
      std::erase_if(source->attached_bones_, [&](const BoneLink& link) {
        return link.bone_id == other.GetId() && link.LeadsInto(*other.owner_);
      });
    }
  }
  // Somebody with markers who had been linked the wrong way round is tracked again.
  if (owner_->GetMarkerCount() > 0 && other.owner_->IsLinkedTo(*owner_)) {
    other.owner_->StopLeading(*owner_);
    owner_->StopRepeating(*other.owner_);
  }
  const auto guard = LockOwner();
  attached_bones_.push_back({other.owner_->weak_from_this(), other.GetId()});
}

// --- Pose ---

CMatrix4 CBone2::GetReferenceMatrix() const {
  // Works from the stored reference poses up to the root, so the present pose and world matrices
  // have no part in it.
  CMatrix4 matrix = RotationMatrixFromQuaternion(reference.rotation);
  matrix.SetTranslation(reference.offset);
  return parent_ != nullptr ? matrix * parent_->GetReferenceMatrix() : matrix;
}

CVector3 CBone2::GetPosition() const {
  const auto guard = LockOwner();
  return pose.GetPosition();
}

CQuaternion CBone2::GetRotation() const {
  const auto guard = LockOwner();
  return pose.GetRotation();
}

// A length of at least kShortestBone also proves that there is a first child. AcceptsRotation,
// PointAt and SetLength rely on that when they use GetFirstChild without a check for null.
float CBone2::GetLength() const {
  return children_.empty() ? 0 : children_.front()->GetOffset().Length();
}

void CBone2::UpdateTransform(bool with_children) {
  world_ = RotationMatrixFromQuaternion(pose.GetRotation());
  world_.SetTranslation(pose.GetPosition());
  // The parent's matrix is taken as it stands, so it must be up to date before this call; the
  // recursion sees to that for everything below.
  if (parent_ != nullptr) world_.Multiply(world_, parent_->world_);
  UpdateMarkerPositions();
  if (!with_children) return;
  for (CBone2* child : children_) child->UpdateTransform();
}

void CBone2::Refresh(bool with_children) {
  const auto guard = LockOwner();
  UpdateTransform(with_children);
  TellViews(with_children);
  // Views look at a bone's tip.
  if (parent_ != nullptr && parent_->GetFirstChild() == this) parent_->TellViews(false);
}

void CBone2::TellViews(bool with_children) const {
  views.UpdateFollow(*this);
  if (!with_children) return;
  for (const CBone2* child : children_) child->TellViews(true);
}

// Two separate limits: the size of the step from the present rotation, and the twist away from the
// reference rotation. With max_squared_turn = 0.25 a step of 0.6 radians is refused, as 0.36 is
// more.
bool CBone2::AcceptsRotation(const CQuaternion& rotation) const {
  const float angle = AngleOfTurn(QuaternionProduct(rotation, pose.GetRotation().Conjugate()));
  // Comparisons with NaN are false, so the limit on the step below would let it through.
  if (std::isnan(angle)) return false;
  if (limits.max_squared_turn > 0 && angle * angle > limits.max_squared_turn) return false;
  // Without a length there is no axis to measure a twist about.
  if (GetLength() < kShortestBone) return true;
  const float twist = TwistOfTurn(QuaternionProduct(rotation, reference.rotation.Conjugate()),
                                  GetFirstChild()->GetOffset());
  return twist >= limits.min_twist && twist <= limits.max_twist;
}

bool CBone2::SetRotation(const CQuaternion& rotation) {
  const auto guard = LockOwner();
  if (!AcceptsRotation(rotation)) return false;
  pose.SetRotation(rotation);
  Refresh();
  return true;
}

bool CBone2::ApplyRotation(const CQuaternion& rotation) {
  const auto guard = LockOwner();
  const CQuaternion before = pose.GetRotation();
  if (!SetRotation(rotation)) return false;
  if (accumulates_drag) {
    // The turn from the old to the new rotation, in the parent's frame; the first factor of a
    // product applies first. It is added after the drag so far, and normalizing keeps rounding
    // errors from growing over many small turns.
    const CQuaternion turn = QuaternionProduct(before.Conjugate(), pose.GetRotation());
    drag.rotation = QuaternionProduct(drag.rotation, turn);
    drag.rotation.Normalize();
  }
  MarkOwnerChanged();
  return true;
}

bool CBone2::PointAt(const CVector3& target, bool check) {
  const auto guard = LockOwner();
  const CVector3 wanted = InParentFrame(target) - GetOffset();
  // Written as a negated comparison so that a NaN target is refused as well.
  if (GetLength() < kShortestBone || !(wanted.Length() >= kShortestBone)) return false;
  // The tip's present direction in the parent's frame, the same frame as the wanted one. The
  // shortest turn between the two is then applied after the present rotation.
  const CVector3 present = TransformNormal(GetFirstChild()->GetOffset(),
                                           RotationMatrixFromQuaternion(pose.GetRotation()));
  const CQuaternion rotation =
      QuaternionProduct(pose.GetRotation(), QuaternionFromVectors(present, wanted));
  if (check && !AcceptsRotation(rotation)) return false;
  pose.SetRotation(rotation);
  Refresh();
  return true;
}

CVector3 CBone2::InParentFrame(const CVector3& world_point) const {
  return parent_ != nullptr ? TransformPoint(world_point, parent_->world_.Inverse()) : world_point;
}

void CBone2::SetPosePosition(const CVector3& position) {
  const auto guard = LockOwner();
  pose.SetPosition(position);
  Refresh();
}

void CBone2::Translate(const CVector3& point) {
  const auto guard = LockOwner();
  // Must come before the move, since afterwards the difference would be zero. The drag's offset is
  // in the world's axes.
  if (accumulates_drag) drag.offset += point - GetWorldPosition();
  SetPosePosition(InParentFrame(point));
}

void CBone2::MoveTo(const CVector3& point) {
  const auto guard = LockOwner();
  // The joint itself moves when it is a root, hangs directly on the root or has siblings. Turning
  // the parent in those cases would take the siblings or the root along.
  if (parent_ == nullptr || parent_->IsRoot() || parent_->children_.size() != 1) {
    SetPosePosition(InParentFrame(point));
    if (CBone2* other = GetSymmetricBone(CSkeleton2::kSymmetricLengths)) {
      other->SetPosePosition(OnOtherSide(GetOffset()));
    }
    return;
  }
  parent_->PointAt(point);
  // The turn leaves the parent's joint in place, so the distance from there is the length to set.
  // SetLength passes the length to the other side by itself; only the rotation is left to mirror
  // here.
  parent_->SetLength(Distance(parent_->GetWorldPosition(), point));
  if (CBone2* other = parent_->GetSymmetricBone(CSkeleton2::kSymmetricOrientation)) {
    other->SetRotation(OnOtherSide(parent_->pose.GetRotation()));
  }
}

// --- Build ---

void CBone2::KeepOffset() {
  // The working pose is left out on purpose of the rule: SetLength comes through here, and the
  // working offset must still tell how the bone was before the stretch.
  reference.offset = rest.offset = GetOffset();
  rest_length = GetOffset().Length();
}

void CBone2::KeepOffsetForGood() {
  KeepOffset();
  // The working offset is kept at scale 1: an offset of 0.5 in a model of scale 2 is stored as
  // 0.25.
  working.offset = GetOffset() / OwnerScale();
}

void CBone2::SetLength(float length, bool mirror, bool set_reference) {
  const auto guard = LockOwner();
  if (GetLength() < kShortestBone || !(length >= kShortestBone)) return;
  length_scale = length / GetLength();
  // From 0.4 to 0.5 the scale is 1.25, so the first child moves on by a quarter of its offset,
  // 0.1. The other children get the same vector and keep their places relative to the tip.
  const CVector3 change = GetFirstChild()->GetOffset() * (length_scale - 1);
  for (CBone2* child : children_) {
    child->pose.SetPosition(child->GetOffset() + change);
    if (set_reference) child->KeepOffset();
  }
  Refresh();
  CBone2* other = mirror ? GetSymmetricBone(CSkeleton2::kSymmetricLengths) : nullptr;
  // Mirroring is off in this call, or the two sides would call each other without end.
  if (other != nullptr) other->SetLength(length, false, set_reference);
  MarkOwnerChanged();
}

void CBone2::SetScaledOffset(const CVector3& offset, bool mirror) {
  const auto guard = LockOwner();
  SetPosePosition(offset);
  KeepOffsetForGood();
  CBone2* other = mirror ? GetSymmetricBone(CSkeleton2::kSymmetricLengths) : nullptr;
  if (other != nullptr) other->SetScaledOffset(OnOtherSide(offset), false);
  MarkOwnerChanged();
}

void CBone2::SetOffset(const CVector3& offset) {
  const auto guard = LockOwner();
  MoveFrameOnly(offset, pose.GetRotation());
  KeepOffsetForGood();
}

void CBone2::SetBaseRotation(const CQuaternion& rotation) {
  const auto guard = LockOwner();
  MoveFrameOnly(GetOffset(), rotation);
  reference.rotation = rest.rotation = working.rotation = pose.GetRotation();
}

// Gives the bone a new pose, and all that is given in its frame the values that keep it in place.
void CBone2::MoveFrameOnly(const CVector3& offset, const CQuaternion& rotation) {
  // Taken before the pose changes. Markers and children are carried over from this matrix, so it
  // has to be current, or they would jump.
  const CMatrix4 before = world_;
  pose.SetPosition(offset);
  pose.SetRotation(rotation);
  UpdateTransform(false);
  // From the old frame to the world and back into the new frame. If the origin moves 0.1 along x
  // without a turn, a marker at x = 0.3 gets 0.2 and stays where it was. Distances between markers
  // don't change by this, so they aren't computed again.
  const CMatrix4 new_from_old = before * world_.Inverse();
  const CQuaternion turn = QuaternionFromMatrix(new_from_old);

  for (const auto& marker : markers_) {
    marker->offset_ = TransformPoint(marker->offset_, new_from_old);
    marker->initial_offset_ = TransformPoint(marker->initial_offset_, new_from_old);
  }
  // The matrix is in metres at the present scale, so an offset stored at scale 1 is scaled up for
  // it and down again. At scale 2, an offset of 0.2 becomes 0.4, moves by 0.1 to 0.3 and is stored
  // as 0.15.
  const auto carried = [&](const StoredPose& stored, float scale) {
    return StoredPose{TransformPoint(stored.offset * scale, new_from_old) / scale,
                      QuaternionProduct(stored.rotation, turn)};
  };
  // Only direct children need new values. Deeper bones are given relative to these, which stay in
  // place.
  for (CBone2* child : children_) {
    child->pose.SetPosition(TransformPoint(child->GetOffset(), new_from_old));
    child->pose.SetRotation(QuaternionProduct(child->pose.GetRotation(), turn));
    child->reference = carried(child->reference, 1);
    child->rest = carried(child->rest, 1);
    child->working = carried(child->working, OwnerScale());
    child->rest_length = child->rest.offset.Length();
  }
  Refresh();
  if (owner_ != nullptr) owner_->UpdateFaceSegments();
}

void CBone2::SetAllPoses(const CVector3& offset, const CQuaternion& rotation) {
  const auto guard = LockOwner();
  pose.SetPosition(offset);
  pose.SetRotation(rotation);
  // Reads the offset back from the pose, so it has to follow SetPosition.
  KeepOffsetForGood();
  reference.rotation = rest.rotation = working.rotation = rotation;
  Refresh();
}

void CBone2::StoreReferencePose() {
  const auto guard = LockOwner();
  reference = {GetOffset(), pose.GetRotation()};
  working = {GetOffset() / OwnerScale(), pose.GetRotation()};
}

void CBone2::StoreRestPose() {
  const auto guard = LockOwner();
  rest = {GetOffset(), pose.GetRotation()};
  rest_length = rest.offset.Length();
}

void CBone2::TakeReferencePose(bool with_children) {
  pose.SetPosition(reference.offset);
  pose.SetRotation(reference.rotation);
  if (!with_children) return;
  for (CBone2* child : children_) child->TakeReferencePose(true);
}

void CBone2::ResetToReference(bool with_children) {
  const auto guard = LockOwner();
  // Only poses are written on the way down; the single Refresh afterwards computes each matrix
  // once, and covers the children even if they keep their own poses.
  TakeReferencePose(with_children);
  Refresh();
}

// The working offset is left alone, as it is held at scale 1. World matrices and marker positions
// aren't updated here, so a refresh has to follow.
void CBone2::Rescale(float ratio) {
  pose.SetPosition(GetOffset() * ratio);
  reference.offset *= ratio;
  rest.offset *= ratio;
  rest_length *= ratio;
  for (const auto& marker : markers_) {
    marker->offset_ *= ratio;
    marker->initial_offset_ *= ratio;
  }
  ComputeMarkerDistances();
}

// --- Markers ---

int CBone2::GetAssignedCount() const {
  return static_cast<int>(std::ranges::count(markers_, true, &CBoneMarker::is_assigned_));
}

float CBone2::GetMarkerDistance(int first, int second) const {
  const auto [low, high] = std::minmax(first, second);
  // The list holds the triangle below the diagonal, row by row. Markers 3 and 1 are at 3 * 2 / 2 +
  // 1 = 4, after one entry for marker 1, two for marker 2 and one for 3 to 0.
  return low == high ? 0 : marker_distances_[high * (high - 1) / 2 + low];
}

void CBone2::AppendMarker(std::shared_ptr<CBoneMarker> marker) {
  marker->bone_ = this;
  marker->position = TransformPoint(marker->offset_, world_);
  // Appends the new marker's row of distances, which fits the triangular order only while the
  // marker itself isn't in the list yet.
  for (const auto& other : markers_) {
    marker_distances_.push_back(Distance(marker->offset_, other->offset_));
  }
  markers_.push_back(std::move(marker));
}

void CBone2::ComputeMarkerDistances() {
  const auto guard = LockOwner();
  marker_distances_.clear();
  for (size_t high = 1; high < markers_.size(); ++high) {
    for (size_t low = 0; low < high; ++low) {
      marker_distances_.push_back(Distance(markers_[high]->offset_, markers_[low]->offset_));
    }
  }
}

std::string CBone2::NextMarkerName() const {
  if (!owner_->IsFaceTemplate()) return name_ + std::to_string(GetMarkerCount() + 1);
  const int on_head = owner_->GetRootBone()->GetMarkerCount();
  // The head counts its own markers, the other segments share one count over the whole face. With
  // 3 markers on the head and 5 elsewhere, the next one off the head has index 5.
  const int index = IsRoot() ? GetMarkerCount() : owner_->GetMarkerCount() - on_head;
  return FaceMarkerName(static_cast<int>(owner_->face_kind), IsRoot(), index);
}

int CBone2::AddBoneMarkers(const C3DMarkerSet& markers) {
  if (owner_ == nullptr) return 0;
  const auto guard = LockOwner();
  const CMatrix4 bone_from_world = world_.Inverse();
  for (const auto& measured : markers.GetAll()) {
    // Name and id come from the counts so far, so each marker has to join the model before the
    // next one is made.
    auto marker = std::make_shared<CBoneMarker>(
        NextMarkerName(), this, TransformPoint(measured->position, bone_from_world));
    marker->SetId(owner_->GetMarkerCount() + 1);
    owner_->AddMarker(std::move(marker), this);
  }
  return GetMarkerCount();
}

void CBone2::RemoveMarker(int32_t id) {
  const auto guard = LockOwner();
  const auto found = std::ranges::find(markers_, id, &CBoneMarker::GetId);
  if (found == markers_.end()) return;
  // The model forgets the marker while the bone still holds it; erasing first would leave the
  // reference dangling.
  owner_->ForgetMarker(**found);
  markers_.erase(found);
  ComputeMarkerDistances();
  // Control points match the markers by place, so they are void once a marker is gone.
  solver_body.control_points.clear();
}

void CBone2::RemoveAllMarkers() {
  const auto guard = LockOwner();
  for (const auto& marker : std::exchange(markers_, {})) owner_->ForgetMarker(*marker);
  marker_distances_.clear();
  solver_body.control_points.clear();
}

void CBone2::ClearAssignedMarkers() {
  const auto guard = LockOwner();
  for (const auto& marker : markers_) marker->AssignMarker(nullptr);
}

void CBone2::SortMarkers() {
  const auto guard = LockOwner();
  // Squared lengths give the same order as lengths, and markers equally far away keep theirs.
  // Distances are looked up by place and must be computed again after the sort.
  std::ranges::stable_sort(markers_, std::greater(),
                           [](const auto& marker) { return marker->offset_.SquaredLength(); });
  ComputeMarkerDistances();
  if (owner_ != nullptr) ++owner_->structure_version_;
}

void CBone2::UpdateMarkerPositions() {
  for (const auto& marker : markers_) marker->position = TransformPoint(marker->offset_, world_);
}

// --- Faces ---

CFaceSegment* CBone2::CreateFaceSegment(const C3DMarkerSet& markers, const CMatrix4& axes) {
  if (owner_ == nullptr) return nullptr;
  const auto guard = LockOwner();
  // With 4 bones in the model the tip gets the id -5, whose sign makes it an end site, and the
  // name "end5".
  const int number = owner_->GetBoneCount() + 1;
  const auto end = std::make_shared<CFaceSegment>();
  end->SetId(-number);
  end->SetName("end" + std::to_string(number));
  // Joining the model comes before the pose is set, because SetAllPoses needs the model's scale
  // for the working offset and the parent for the world matrix.
  owner_->AddBone(end, this);
  end->SetAllPoses(TransformNormal(markers.GetCentroid() - GetWorldPosition(), axes.Inverse()), {});
  owner_->UpdateFaceSegments();
  return end.get();
}

void CBone2::NameEarMarkers() {
  const auto guard = LockOwner();
  if (owner_ == nullptr || owner_->face_kind != FaceKind::k33Markers) return;
  if (GetId() != 1 || markers_.size() < 2) return;
  // Goes by the present order of the markers, which SortMarkers changes.
  markers_.end()[-2]->SetName("LEar");
  markers_.back()->SetName("REar");
}

// --- Shape ---

void CBone2::SetShapePosition(const CVector3& world_point) {
  const auto guard = LockOwner();
  // The mesh is scaled with the model after it has been placed on the bone.
  shape.position = TransformPoint(world_point, world_.Inverse()) / OwnerScale();
  UpdateShapeMatrix();
}

void CBone2::SetShapeRotation(const CQuaternion& rotation) {
  const auto guard = LockOwner();
  shape.rotation = rotation;
  shape.rotation.Normalize();
  UpdateShapeMatrix();
}

void CBone2::SetShapeScale(const CVector3& scale) {
  const auto guard = LockOwner();
  shape.scale = scale;
  UpdateShapeMatrix();
}

void CBone2::ResetShape() {
  const auto guard = LockOwner();
  KeepOffsetForGood();
  shape.position = {};
  shape.rotation = {};
  shape.scale = shape.default_scale = {1, 1, 1};
  UpdateShapeMatrix();
}

void CBone2::UpdateShapeMatrix() {
  const auto guard = LockOwner();
  // Scaling comes first and so acts along the mesh's own axes; after a rotation, an uneven scale
  // would skew the piece.
  shape.matrix = CMatrix4::Scaling(shape.scale) * RotationMatrixFromQuaternion(shape.rotation) *
                 CMatrix4::Translation(shape.position);
  if (owner_ != nullptr) owner_->OnShapeChanged();
}

// --- Solving ---

int32_t CBone2::GetSolvedCount() const {
  const auto guard = LockOwner();
  return solved_count;
}

void CBone2::ClearSolvedCount() {
  const auto guard = LockOwner();
  solved_count = 0;
}
