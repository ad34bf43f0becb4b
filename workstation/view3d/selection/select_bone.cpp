/*
 * Makes bones and bone markers selectable, so that the 3D tools can describe, move, turn, scale
 * and delete them. Two factories at the end wrap a bone or a marker in a selection object, which
 * holds it weakly and looks it up again for each operation. What a tool changes on a bone depends
 * on the bone's edit modes, with polygon editing taking precedence. Edits of markers mostly go
 * through EditSelectedBoneMarkers, which applies them to all selected markers and notes the edit
 * on each one's bone.
 */
#include <algorithm>
#include <functional>

#include "workstation/base/text.h"
#include "workstation/document/items/model_commands.h"
#include "workstation/document/undo_action.h"
#include "workstation/tracking/model/geometry.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/tracker.h"
#include "workstation/ui/prompt.h"
#include "workstation/view3d/selection/select_list.h"

namespace {

// The bone must have an owner.
bool IsBoneOfCharacter(const CBone2& bone) {
  return bone.GetOwner()->GetTypeCode() == SceneItemType::kSkinnedMesh;
}

void MoveBoneOrigin(CBone2& bone, const CVector3& position) {
  const CBone2* const parent = bone.GetParent();
  // The position is in the world, while an offset is relative to the parent. With an unturned,
  // unscaled parent at (0, 1, 0), the position (0, 1.5, 0) gives the offset (0, 0.5, 0).
  bone.SetOffset(parent != nullptr ? TransformPoint(position, parent->GetWorldMatrix().Inverse())
                                   : position);
  // The markers are captured against the new origin before they are sorted.
  for (const auto& marker : bone.GetMarkers()) marker->CaptureWorldPosition();
  bone.SortMarkers();
}

const char* QuestionBeforeClosing(const CSkeleton2& model) {
  // Asked first, because a face template can have so few bones that it would pass for a rigid body
  // below.
  if (model.IsFaceTemplate()) return "Close currently selected face template?";
  return model.GetBoneCount() < 3 ? "Close currently selected rigid body?"
                                  : "Close currently selected skeleton?";
}

// A root stays, without all that hangs on it.
void DeleteEditedBone(CSkeleton2& model, CBone2& bone) {
  // Held to the end, so that the bones change and the readers are told under one lock.
  const auto model_lock = bone.LockOwner();
  if (bone.IsRoot()) {
    bone.RemoveChildren();
    bone.RemoveAllMarkers();
  } else {
    model.RemoveBoneById(bone.GetId());
  }
  model.BumpReaders();
}

// What bones and their markers have in common.
class PartOfModel : public CSelectObject {
 public:
  using CSelectObject::CSelectObject;

  CMatrix4 GetFrame() const override {
    const std::shared_ptr<CBone2> bone = GetBone();
    const auto model_lock = bone->LockOwner();
    // In polygon-edit mode the tools work on the bone's piece of the mesh, which has a frame of
    // its own within the bone.
    if (!bone->modes.polygon_edit) return bone->GetWorldMatrix();
    const BoneShape& shape = bone->shape;
    // The piece is turned first, then shifted, then placed with its bone. The shift grows with the
    // model: at scale 2, a shape position of (0, 0.1, 0) moves it by 0.2.
    return RotationMatrixFromQuaternion(shape.rotation) *
           CMatrix4::Translation(shape.position * bone->GetOwner()->GetScale()) *
           bone->GetWorldMatrix();
  }
  CQuaternion GetItemOrientation() const override {
    const std::shared_ptr<CBone2> bone = GetBone();
    const auto model_lock = bone->LockOwner();
    return bone->GetRotation();
  }
  CQuaternion GetParentRotation() const override {
    const std::shared_ptr<CBone2> bone = GetBone();
    const auto model_lock = bone->LockOwner();
    // A root has no parent to read.
    return bone->IsRoot() ? CQuaternion() : bone->GetParent()->GetWorldRotation();
  }
};

class SelectedBone final : public PartOfModel {
 public:
  // Weak, so being selected doesn't keep a deleted bone alive. The bone must already belong to a
  // shared_ptr, or the pointer stays empty.
  explicit SelectedBone(CBone2& bone) : PartOfModel(bone), bone_(bone.weak_from_this()) {}

  std::shared_ptr<CData> GetObject() const override { return GetBone(); }
  std::shared_ptr<CBone2> GetBone() const override {
    std::shared_ptr<CBone2> bone = bone_.lock();
    // A bone that was taken out of its model counts as gone, even if someone still holds it. The
    // methods that use the result without a check need a bone that is still in a model.
    return bone != nullptr && bone->GetOwner() != nullptr ? bone : nullptr;
  }
  bool StandsFor(const CData& object) const override {
    // The base has to accept the object before the cast below.
    if (!PartOfModel::StandsFor(object)) return false;
    const CSkeleton2* const model = static_cast<const CBone2&>(object).GetOwner();
    const std::shared_ptr<CBone2> bone = GetBone();
    // The owners are compared as well, so a bone of another model isn't taken for this one.
    return model != nullptr && bone != nullptr && bone->GetOwner()->GetId() == model->GetId();
  }

  std::vector<InfoRow> GetInfo(InfoOptions options) const override {
    const std::shared_ptr<CBone2> bone = GetBone();
    const auto model_lock = bone->LockOwner();
    // Adding 0 takes the sign from a -0.
    const CVector3 turn = QuaternionToEuler(bone->GetRotation()) * kDegreesInRadian + CVector3{};
    std::vector<InfoRow> rows = {
        {"Type", "Rigid Body"},
        {"Name", bone->GetName()},
        {"No. of Markers", std::to_string(bone->GetMarkerCount())},
        PositionRow(bone->GetPosition()),
        {"Rotation(deg)", Format("%0.2f, %0.2f, %0.2f", turn.x, turn.y, turn.z)}};
    if (options.tracked_frames) {
      rows.push_back({"Tracked Frames", std::to_string(bone->tracked_frames)});
    }
    if (options.rigid_body_error) {
      // From metres to millimetres: 0.0015 is shown as 1.500.
      rows.push_back({"Rigid Body Error(mm)", Format("%0.3f", bone->rigid_body_error * 1000)});
    }
    return rows;
  }

  CQuaternion GetItemOrientation() const override {
    const std::shared_ptr<CBone2> bone = GetBone();
    return bone->modes.polygon_edit ? bone->shape.rotation : PartOfModel::GetItemOrientation();
  }
  CVector3 GetScale() const override {
    const std::shared_ptr<CBone2> bone = GetBone();
    const auto model_lock = bone->LockOwner();
    // Bones of a character have no scale of their own here; they show that of the whole model.
    return IsBoneOfCharacter(*bone) ? PartOfModel::GetScale() * bone->GetOwner()->GetScale()
                                    : bone->shape.scale;
  }

  bool Delete(DeleteAnswers& answers) override {
    // This pointer keeps the bone alive while the model drops it.
    const std::shared_ptr<CBone2> bone = GetBone();
    CSkeleton2& model = *bone->GetOwner();
    // Outside of editing a single bone can't go, so the whole model is closed instead.
    if (!model.editing) return CloseModel(model, answers);
    // The tracker stands still while bones are removed, and is started again only if it was
    // running.
    const bool was_tracking = GetTracker().IsRunning();
    GetTracker().Stop();
    DeleteEditedBone(model, *bone);
    NoteLastingEdit("Deleting a bone");
    if (was_tracking) GetTracker().Start();
    // Left until the end, since nothing of this object is needed afterwards.
    GetSelectList().Remove(*this);
    return true;
  }

 private:
  static bool CloseModel(const CSkeleton2& model, DeleteAnswers& answers) {
    const int index = FindModelIndex(model);
    // One that a wizard is still making can't be closed.
    if (index < 0 || !answers.models.insert(model.GetId()).second) return true;
    // A refusal counts as done, too. The result is false only when the user agreed and closing
    // failed.
    return !GetPrompt().Confirm(QuestionBeforeClosing(model)) || CloseModels({index});
  }

  // Without an edit mode only a root moves.
  bool MoveItem(const CVector3& position) override {
    const std::shared_ptr<CBone2> bone = GetBone();
    const auto model_lock = bone->LockOwner();
    // The first mode that applies wins: the piece of the mesh, then the origin, then a root as a
    // whole, and last a fitted bone.
    if (bone->modes.polygon_edit) {
      bone->SetShapePosition(position);
    } else if (bone->modes.origin_edit) {
      MoveBoneOrigin(*bone, position);
    } else if (bone->IsRoot()) {
      bone->Translate(position);
    } else if (bone->modes.fit) {
      bone->MoveTo(position);
    } else {
      // Tells the caller that nothing moved.
      return false;
    }
    return true;
  }

  bool TurnItem(const Turning& turning) override {
    const std::shared_ptr<CBone2> bone = GetBone();
    const auto model_lock = bone->LockOwner();
    if (bone->modes.polygon_edit) {
      bone->SetShapeRotation(turning.to);
    } else if (bone->modes.origin_edit) {
      bone->SetBaseRotation(turning.to);
    } else {
      bone->ApplyRotation(turning.to);
    }
    const bool symmetric = (bone->GetOwner()->symmetry & CSkeleton2::kSymmetricOrientation) != 0;
    CBone2* const mirror = bone->GetMirrorBone();
    // The mirror bone follows if either this turning or the model asks for symmetry.
    if (mirror == nullptr || !(turning.mirrored || symmetric)) return true;
    const CQuaternion now = bone->GetRotation();
    // Reflects the turn in the plane x = 0. A quarter turn about y, (0, 0.707, 0, 0.707), becomes
    // (0, 0.707, 0, -0.707), the same angle the other way. One about x only has all its signs
    // flipped, which is the same rotation.
    mirror->SetRotation({-now.x, now.y, now.z, -now.w});
    return true;
  }

  // Its piece of the mesh in polygon-edit mode, and else a character by its root.
  bool ScaleItem(const CVector3& scale) override {
    const std::shared_ptr<CBone2> bone = GetBone();
    if (bone->modes.polygon_edit) {
      bone->SetShapeScale(scale);
    } else if (bone->IsRoot() && IsBoneOfCharacter(*bone)) {
      // A character scales evenly, by y alone: (1, 2, 3) makes it 2.
      bone->GetOwner()->SetScale(scale.y);  // which lets nobody shrink to nothing
    } else {
      return false;
    }
    return true;
  }

  const std::weak_ptr<CBone2> bone_;
};

// The pointers are shared, so the markers stay alive while the caller works through them.
BoneMarkers GetSelectedBoneMarkers() {
  BoneMarkers markers;
  for (const CSelectList::Entry& entry : GetSelectList().GetAll(SceneItemType::kBoneMarker)) {
    markers.push_back(entry->GetBoneMarker());
  }
  return markers;
}

void EditSelectedBoneMarkers(const std::function<void(CBoneMarker&)>& edit) {
  for (const std::shared_ptr<CBoneMarker>& marker : GetSelectedBoneMarkers()) {
    edit(*marker);
    NoteModelEdit(*marker->GetBone());
  }
}

// The tools change where it is worn on its bone, and so where it is looked for from then on.
class SelectedBoneMarker final : public PartOfModel {
 public:
  explicit SelectedBoneMarker(const std::shared_ptr<CBoneMarker>& marker)
      : PartOfModel(*marker), marker_(marker) {}

  std::shared_ptr<CData> GetObject() const override { return GetBoneMarker(); }
  std::shared_ptr<CBone2> GetBone() const override {
    const std::shared_ptr<CBoneMarker> marker = GetBoneMarker();
    // GetBoneMarker has already turned away markers without a bone, so the bone can be used
    // directly.
    return marker != nullptr ? marker->GetBone()->shared_from_this() : nullptr;
  }
  std::shared_ptr<CBoneMarker> GetBoneMarker() const override {
    std::shared_ptr<CBoneMarker> marker = marker_.lock();
    return marker != nullptr && marker->GetBone() != nullptr ? marker : nullptr;
  }
  bool StandsFor(const CData& object) const override {
    return PartOfModel::StandsFor(object) &&
           static_cast<const CBoneMarker&>(object).GetBone() == GetBone().get();
  }

  std::vector<InfoRow> GetInfo(InfoOptions) const override {
    const std::shared_ptr<CBoneMarker> marker = GetBoneMarker();
    return {{"Type", "3D Marker"},
            {"Name", marker->GetName()},
            PositionRow(marker->GetWorldPosition())};
  }

  std::optional<CVector3> GetMarkerPosition() const override {
    return GetBoneMarker()->GetWorldPosition();
  }

  void KeepForUndo() override {
    // One action holds all selected markers, so a single undo brings them all back.
    DocPushUndo(std::make_unique<CUndoAction>(GetSelectedBoneMarkers()));
  }
  void CaptureMarkerOffsets() override {
    // The std::function calls the member function on each marker it is given.
    EditSelectedBoneMarkers(&CBoneMarker::CaptureWorldPosition);
  }

  bool Delete(DeleteAnswers& answers) override {
    // True without deleting: the marker stays, and the deletion of other things can go on.
    if (!answers.bone_markers) return true;
    // Fetched before the removal, because GetBone finds the bone through the marker.
    const std::shared_ptr<CBone2> bone = GetBone();
    // The whole bone is kept, and before the removal, so that the undo still has the marker.
    DocPushUndo(std::make_unique<CUndoAction>(*bone));
    bone->RemoveMarker(GetId());
    NoteModelEdit(*bone);
    return true;
  }

 private:
  bool MoveItem(const CVector3& position) override {
    GetBoneMarker()->SetWorldPosition(position);
    return true;
  }

  // All selected ones swing about their joints. Their bones may stand in any way, so it is the turn
  // in the world that they share.
  bool TurnItem(const Turning& turning) override {
    const CQuaternion parent = GetParentRotation();
    // In these products the left rotation applies first, so a local one times its parent's gives
    // the one in the world.
    const CQuaternion before = QuaternionProduct(turning.from, parent);
    // Undoes the old world rotation and applies the new one. With an unturned parent, going from
    // 20 to 50 degrees about y leaves a turn of 30.
    const CQuaternion turn =
        QuaternionProduct(before.Conjugate(), QuaternionProduct(turning.to, parent));
    EditSelectedBoneMarkers([&turn](CBoneMarker& marker) {
      // Selected markers may belong to different models, so each one's own model is locked in its
      // turn.
      const auto model_lock = marker.GetBone()->LockOwner();
      // The bone itself keeps its rotation; the marker is only given the one that its bone would
      // have after the turn.
      marker.UpdateForRotation(QuaternionProduct(marker.GetBone()->GetWorldRotation(), turn));
    });
    return true;
  }

  void NoteEdit() const override { NoteModelEdit(*GetBone()); }

  const std::weak_ptr<CBoneMarker> marker_;
};

}  // namespace

std::unique_ptr<CSelectObject> CSelectObject::OfBone(CBone2& bone) {
  // Without an owner SelectedBone would find no bone, so no selection object is made.
  return bone.GetOwner() != nullptr ? std::make_unique<SelectedBone>(bone) : nullptr;
}

std::unique_ptr<CSelectObject> CSelectObject::OfBoneMarker(CBone2& bone, int32_t marker_id) {
  // Keeps the list of markers from changing between the search and the use of what it found.
  const auto model_lock = bone.LockOwner();
  const auto found = std::ranges::find(bone.GetMarkers(), marker_id, &CBoneMarker::GetId);
  // An unknown id gives null. Otherwise the selection object gets the marker's shared pointer and
  // keeps only a weak one.
  return found != bone.GetMarkers().end() ? std::make_unique<SelectedBoneMarker>(*found) : nullptr;
}
