/*
 * Holds what all kinds of selected things share, above all the way an edit is recorded. Move, Turn
 * and Scale call the kind's own hook, and only when it reports a change do they note it. The note
 * marks the bone's model as changed, if there is a bone, and then pushes an undo action.
 */
#include "workstation/view3d/selection/select_object.h"

#include "workstation/base/text.h"
#include "workstation/document/undo_action.h"
#include "workstation/tracking/model/geometry.h"
#include "workstation/tracking/model/skeleton.h"

bool CSelectObject::StandsFor(const CData& object) const {
  return object.GetTypeCode() == type_ && object.GetId() == id_;
}

CSelectObject::InfoRow CSelectObject::PositionRow(const CVector3& position) {
  return {"Position(m)", Format("%0.3f, %0.3f, %0.3f", position.x, position.y, position.z)};
}

std::string CSelectObject::GetInfoHeader(InfoOptions options) const {
  std::string text;
  for (const InfoRow& row : GetInfo(options)) text += row.label + ';';
  return text;
}

std::string CSelectObject::GetInfoText(InfoOptions options) const {
  std::string text;
  for (const InfoRow& row : GetInfo(options)) text += row.value + ';';
  return text;
}

// The marker's own place comes first, because a bone marker's frame is that of its bone and would
// give the bone's position.
CVector3 CSelectObject::GetItemPosition() const {
  return GetMarkerPosition().value_or(GetFrame().GetTranslation());
}

CQuaternion CSelectObject::GetItemOrientation() const { return QuaternionFromMatrix(GetFrame()); }

void CSelectObject::Move(const CVector3& position) {
  if (MoveItem(position)) NoteEdit();
}

void CSelectObject::Turn(const Turning& turning) {
  if (TurnItem(turning)) NoteEdit();
}

void CSelectObject::Scale(const CVector3& scale) {
  if (ScaleItem(scale)) NoteEdit();
}

// The temporary shared pointer lasts until the call returns, so the bone can't go meanwhile. For a
// thing without a bone this passes null.
void CSelectObject::NoteEdit() const { NoteManipulation(GetBone().get()); }

void NoteModelEdit(const CBone2& bone) {
  // A bone outside any model has no readers to tell, and leaves the document unmodified.
  if (bone.GetOwner() == nullptr) return;
  bone.GetOwner()->BumpReaders();
  CurrentDocument().SetModifiedFlag(true);
}

void NoteLastingEdit(const std::string& name, CBone2* bone) {
  if (bone != nullptr) NoteModelEdit(*bone);
  DocPushUndo(std::make_unique<CUndoAction>(name, bone));
}

void NoteManipulation(CBone2* bone) {
  NoteLastingEdit("Moving, turning and scaling in the 3D windows", bone);
}
