/*
 * Carries out the keyboard and menu commands for undo, poses and the visibility of figures. The
 * commands start from the selected bones and fall back on the document's models where nothing is
 * selected. Pose commands change bones through the model and then note the edit, while visibility
 * commands go to the scene object that draws the model. Handlers are registered with a command
 * hub, some with a function that tells when they are enabled.
 */
#include "workstation/view3d/tools/edit_commands.h"

#include "workstation/doors/doc.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/ui/command_hub.h"
#include "workstation/ui/prompt.h"
#include "workstation/view3d/models/model_scene.h"
#include "workstation/view3d/models/skeleton_object.h"
#include "workstation/view3d/selection/select_list.h"

namespace {

// The children are reset in either case, and the bone itself unless it is to keep its turn. The
// inner block gives the model lock back before the edit is noted.
void ResetPoseFrom(CBone2& bone, bool children_only) {
  {
    const auto model_lock = bone.LockOwner();
    if (!children_only) bone.ResetToReference();
    for (CBone2* const child : bone.GetChildren()) child->ResetToReference();
  }
  NoteLastingEdit("Resetting a pose", &bone);
}

// From the first selected bone on, or without one of every model.
void ResetSelectedPose(bool of_children) {
  const std::vector<std::shared_ptr<CBone2>> bones = GetSelectList().GetBones();
  if (!bones.empty()) {
    // The bone's own mode has a say too: without children_reset the bone is reset as well,
    // whichever command was given.
    return ResetPoseFrom(*bones.front(), of_children && bones.front()->modes.children_reset);
  }
  for (const std::shared_ptr<CSkeleton2>& model : DocHoldSkeletons()) {
    // A model without bones has no root and is passed over.
    if (CBone2* const root = model->GetRootBone()) ResetPoseFrom(*root, of_children);
  }
}

void SetTPoseOfSelected() {
  // Of several selected bones the first decides which model is meant. The model is held while the
  // question is open.
  const std::vector<std::shared_ptr<CBone2>> bones = GetSelectList().GetBones();
  if (bones.empty()) return;
  const std::shared_ptr<CSkeleton2> model = bones.front()->GetOwner()->shared_from_this();
  if (AskAndSetTPose(*model)) NoteLastingEdit("Setting the T-pose", bones.front().get());
}

// A project keeps it, unlike what single bones show.
void ShowWholeMesh(CROSkeleton& object, bool shown) {
  // Null stands for the whole mesh instead of a single bone.
  object.SetBoneMeshVisible(nullptr, shown);
  CurrentDocument().SetModifiedFlag(true);
}

// The document's figures that are hidden in all windows.
std::vector<CROSkeleton*> FindHiddenFigures() {
  std::vector<CROSkeleton*> hidden;
  for (const std::shared_ptr<CSkeleton2>& model : DocHoldSkeletons()) {
    CROSkeleton* const object = FindModelObject(*model);
    // The mask has to be empty, so a figure still shown in one window isn't counted as hidden.
    if (object != nullptr && object->masks.mesh == 0) hidden.push_back(object);
  }
  return hidden;
}

bool IsBoneSelected() { return GetSelectList().FindType(SceneItemType::kBone) >= 0; }

using FigureChange = void (*)(CROSkeleton& object, const CBone2& bone);

// Runs the change once for each selected bone. Two bones of one model change the same figure
// twice, so a change must bear being repeated. The redraw is asked for once, at the end.
void ChangeSelectedFigures(FigureChange change) {
  for (const std::shared_ptr<CBone2>& bone : GetSelectList().GetBones()) {
    if (CROSkeleton* const object = FindModelObject(*bone->GetOwner())) change(*object, *bone);
  }
  NoteChange(Change::kModels);
}

void UnhideAll() {
  // A hidden figure can't be clicked, so it comes back without being selected.
  if (!IsBoneSelected()) {
    for (CROSkeleton* const object : FindHiddenFigures()) ShowWholeMesh(*object, true);
  }
  // Without a selected bone the loop inside does nothing, but the models are still reported as
  // changed, which the figures brought back above need.
  ChangeSelectedFigures([](CROSkeleton& object, const CBone2&) { ShowWholeMesh(object, true); });
}

}  // namespace

bool AskAndSetTPose(CSkeleton2& model) {
  // The type comes first, so that for other models the question isn't put at all.
  if (model.GetTypeCode() != SceneItemType::kSkinnedMesh ||
      !GetPrompt().Confirm("Set Current Pose as T-Pose?\n\n"
                           "-Skeleton should be facing toward postive Z axis\n"
                           "-Arms should be straight and raised horizontally\n"
                           "-Legs should be straight downward")) {
    return false;
  }
  // The reference pose is what a later reset returns to, so the old T-pose is gone after this.
  model.CaptureReferencePose();
  model.BumpReaders();
  CurrentDocument().SetModifiedFlag(true);
  return true;
}

void HandleEditCommands(CommandHub& commands) {
  commands.Handle(Command::kUndo, DocUndo,
                  [](CommandState& state) { state.enabled = DocGetUndoCount(UndoType::kAny) > 0; });
  commands.Handle(Command::kResetPose, [] { ResetSelectedPose(false); });
  commands.Handle(Command::kResetPoseOfChildren, [] { ResetSelectedPose(true); });
  commands.Handle(Command::kSetTPose, SetTPoseOfSelected);
}

bool CanHideOrUnhide() { return IsBoneSelected() || !FindHiddenFigures().empty(); }

void HandleHideCommands(CommandHub& commands) {
  const auto handle = [&commands](Command command, FigureChange change) {
    // The function pointer is copied into the handler, which is called long after this function
    // has returned. The lambdas passed below must therefore capture nothing.
    commands.Handle(
        command, [change] { ChangeSelectedFigures(change); },
        [](CommandState& state) { state.enabled = IsBoneSelected(); });
  };
  handle(Command::kHideSelected,
         [](CROSkeleton& object, const CBone2& bone) { object.SetBoneMeshVisible(&bone, false); });
  handle(Command::kHideUnselected, [](CROSkeleton& object, const CBone2&) {
    // The whole selection is passed, since bones selected later would otherwise be hidden again by
    // the turn of the first.
    object.ShowOnlyBones(GetSelectList().GetBones());
  });
  handle(Command::kHideAll,
         [](CROSkeleton& object, const CBone2&) { ShowWholeMesh(object, false); });
  // Has no condition of its own here, as it also works without a selection.
  commands.Handle(Command::kUnhideAll, UnhideAll);
}
