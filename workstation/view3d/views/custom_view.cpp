/*
 * Keeps a movable view's stance in step with one world matrix and, while it follows a bone, with
 * an entry in that bone's model. UpdateCamera() derives eye, target and up from the matrix and
 * initial_; the setters then refresh the projection and call KeepInModel(), which stores the view
 * relative to the bone.
 */
#include "workstation/view3d/views/custom_view.h"

#include <algorithm>

#include "workstation/doors/doc.h"
#include "workstation/tracking/model/skeleton.h"

namespace {

// They are saved with the model.
template <typename Change>
void ChangeAttachedViews(CBone2& bone, Change change) {
  // The list is copied, changed and compared under the model's lock, so a change without effect
  // doesn't mark the document as modified. The lock is released before the flag is set.
  std::vector<AttachedView> before;
  {
    const auto model_lock = bone.LockOwner();
    std::vector<AttachedView>& views = bone.GetOwner()->attached_views;
    before = views;
    change(views);
    if (views == before) return;
  }
  CurrentDocument().SetModifiedFlag(true);
}

}  // namespace

CCustomView::CCustomView(int32_t id, std::string name) : C3DView(id) { name_ = std::move(name); }

CMatrix4 CCustomView::GetWorldMatrix() const {
  return GetViewOrientation() * CMatrix4::Translation(stance_.eye);
}

void CCustomView::SetPosition(const CVector3& position) {
  UpdateCamera(GetViewOrientation() * CMatrix4::Translation(position));
  SetupProjection();
  KeepInModel();
}

void CCustomView::SetOrientation(const CQuaternion& rotation) {
  UpdateCamera(RotationMatrixFromQuaternion(rotation) * CMatrix4::Translation(stance_.eye));
  SetupProjection();
  KeepInModel();
}

void CCustomView::CopyFrom(const CCustomView& other) {
  stance_ = other.stance_;
  initial_ = other.initial_;
  followed_ = other.followed_;
  SetupProjection();
  KeepInModel();
}

void CCustomView::AttachToBone(CBone2& bone) {
  // The old entry goes first, as the new bone may belong to another model.
  StopFollowing();
  C3DView::Follow(bone);
  KeepInModel();
}

void CCustomView::AttachToBone(CBone2& bone, const CMatrix4& bone_from_view) {
  C3DView::Follow(bone);
  // This reverses the product in KeepInModel(): with the bone at x = 10 and the view at 13 the
  // entry holds 3, which puts the view at 23 once the bone is at 20.
  UpdateCamera(bone_from_view * followed_.world);
  SetupProjection();
}

bool CCustomView::Follow(CBone2& bone) {
  AttachToBone(bone);
  return true;
}

void CCustomView::StopFollowing() {
  // Fetched before the link is cut, for the entry has to be removed from this bone's model.
  const std::shared_ptr<CBone2> bone = GetFollowedBone();
  C3DView::StopFollowing();
  if (bone == nullptr || bone->GetOwner() == nullptr) return;
  ChangeAttachedViews(*bone, [this](std::vector<AttachedView>& views) {
    std::erase_if(views, [this](const AttachedView& view) { return view.id == GetId(); });
  });
}

void CCustomView::KeepInModel() const {
  const std::shared_ptr<CBone2> bone = GetFollowedBone();
  if (bone == nullptr || bone->GetOwner() == nullptr) return;
  ChangeAttachedViews(*bone, [&](std::vector<AttachedView>& views) {
    auto kept = std::ranges::find(views, GetId(), &AttachedView::id);
    if (kept == views.end()) kept = views.emplace(kept);
    *kept =
        AttachedView{name_, GetId(), bone->GetId(), GetWorldMatrix() * followed_.world.Inverse()};
  });
}

// Its target keeps its distance, wherever the eye goes.
bool CCustomView::BuildMatrices() {
  C3DView::BuildMatrices();
  UpdateCamera(GetWorldMatrix());
  return true;
}

C3DView::Stance CCustomView::CarryAlong(const Stance& stance,
                                        const FollowedBone::Place& place) const {
  // Out of the bone's old space and into its new one: a move from x = 10 to 14 shifts the stance
  // by 4, and a turn swings it around the bone.
  const CMatrix4 moved = followed_.world.Inverse() * place.world;
  Stance carried = stance;
  carried.eye = TransformPoint(stance.eye, moved);
  carried.target = TransformPoint(stance.target, moved);
  carried.up = Normalized(TransformNormal(stance.up, moved));
  return carried;
}

void CCustomView::UpdateCamera(const CMatrix4& world) {
  stance_.eye = world.GetTranslation();
  stance_.target = TransformPoint(initial_.target - initial_.eye, world);
  stance_.up = Normalized(TransformNormal(initial_.up, world));
}
