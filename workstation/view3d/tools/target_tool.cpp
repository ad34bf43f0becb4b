/*
 * Computes a target point from the first two selected items and moves or aims the manipulated bone
 * by it. CreateTarget() writes target_matrix_, which serves as the gizmo's matrix and which
 * MoveToTarget() and PointAtTarget() read, so it has to run before them. The form's buttons call
 * these methods, and the form opens and closes with the tool.
 */
#include "workstation/view3d/tools/target_tool.h"

#include "workstation/tracking/model/bone.h"
#include "workstation/ui/form_rows.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/view3d/selection/surroundings.h"

namespace {

// Null when the item is anything else, also a bone's marker.
std::shared_ptr<CBone2> ManipulatedBone() {
  const std::shared_ptr<CSelectObject> item = ManipulatedItem();
  return item != nullptr && item->GetType() == SceneItemType::kBone ? item->GetBone() : nullptr;
}

}  // namespace

void CTargetDlg::Build(FormRows& rows) {
  const auto command = [this](std::function<void(CTargetModifier&)> run) {
    return [this, run] {
      // First, so that the method sees the percentage as the form has it now.
      Store();
      run(owner_);
    };
  };
  rows.Number(kPercentField, "From first to second", {-1000, 1000, "%"}, &TargetPercent);
  rows.Buttons({{kCreateButton, "Create", command(&CTargetModifier::CreateTarget)},
                {kMoveButton, "Move", command(&CTargetModifier::MoveToTarget)},
                {kRotateButton, "Rotate", command(&CTargetModifier::PointAtTarget)}});
}

void CTargetModifier::SetActive(bool on) {
  C3DModifier::SetActive(on);
  form_.Close();
  if (on) form_.OpenDialog(GetToolPane().GetActiveWidget());
}

void CTargetModifier::CreateTarget() {
  const CSelectList::Entry first = GetSelectList().GetAt(0);
  if (first == nullptr) return;
  const CSelectList::Entry second = GetSelectList().GetAt(1);
  // At 25 percent, items at x = 0 and 200 give 50; at 150 percent the target lies beyond the
  // second, at 300. With one item both ends are the same and the percentage has no effect.
  target_matrix_ = CMatrix4::Translation(Lerp(first->GetItemPosition(),
                                              (second ? second : first)->GetItemPosition(),
                                              TargetPercent / 100.0f));
}

void CTargetModifier::MoveToTarget() {
  const std::shared_ptr<CBone2> bone = ManipulatedBone();
  if (bone == nullptr) return;
  bone->Translate(target_matrix_.GetTranslation());
  NoteManipulation(bone.get());
}

void CTargetModifier::PointAtTarget() {
  const std::shared_ptr<CBone2> bone = ManipulatedBone();
  if (bone == nullptr || !bone->PointAt(target_matrix_.GetTranslation())) return;
  NoteManipulation(bone.get());
}
