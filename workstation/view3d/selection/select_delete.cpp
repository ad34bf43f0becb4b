#include <algorithm>
#include <ranges>
#include <set>

#include "workstation/base/text.h"
#include "workstation/document/undo_action.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/tracking/tracker.h"
#include "workstation/ui/prompt.h"
#include "workstation/view3d/selection/mouse_handler.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/view3d/selection/surroundings.h"

namespace {

bool MayDeleteBoneMarkers(const std::vector<CSelectList::Entry>& entries) {
  if (ActiveMouseTool->GetKind() != ToolKind::kAssign) return false;
  const int count =
      std::ranges::count(entries, SceneItemType::kBoneMarker, &CSelectObject::GetType);
  return count > 0 &&
         GetPrompt().Confirm(Format("Delete the selected %d control marker(s)?", count));
}

const char* QuestionBeforeClosing(const CSkeleton2& model) {
  if (model.IsFaceTemplate()) return "Close currently selected face template?";
  return model.GetBoneCount() < 3 ? "Close currently selected rigid body?"
                                  : "Close currently selected skeleton?";
}

// A root stays, without all that hangs on it.
void DeleteEditedBone(CSkeleton2& model, CBone2& bone) {
  const auto model_lock = bone.LockOwner();
  if (bone.IsRoot()) {
    bone.RemoveChildren();
    bone.RemoveAllMarkers();
  } else {
    model.RemoveBoneById(bone.GetId());
  }
  model.BumpReaders();
}

// False when the model is to stay. Its id is noted among those that were asked about.
bool DeleteBoneOrModel(const CSelectObject& entry, std::set<int32_t>& asked) {
  const std::shared_ptr<CBone2> bone = entry.GetBone();
  if (bone == nullptr) return false;
  const bool edited = bone->GetOwner()->editing;
  const int32_t model_id = bone->GetOwner()->GetId();
  // One that a wizard is still making can't be closed.
  if (!edited && DocFindSkeletonById(model_id) != bone->GetOwner()) return false;
  if (!edited && !(asked.insert(model_id).second &&
                   GetPrompt().Confirm(QuestionBeforeClosing(*bone->GetOwner())))) {
    return false;
  }
  const bool was_tracking = GetTracker().IsRunning();
  GetTracker().Stop();
  if (edited) {
    DeleteEditedBone(*bone->GetOwner(), *bone);
    NoteLastingEdit("Deleting a bone");
  } else {
    DocDeleteSkeletonById(model_id);
    NoteLastingEdit("Closing a model");
  }
  if (was_tracking) GetTracker().Start();
  return true;
}

void DeleteBoneMarker(const CSelectObject& entry) {
  const std::shared_ptr<CBone2> bone = entry.GetBone();
  if (bone == nullptr) return;
  DocPushUndo(std::make_unique<CUndoAction>(*bone));
  bone->RemoveMarker(entry.GetId());
  NoteModelEdit(*bone);
}

}  // namespace

// Closing a model empties the selection, and anything may happen while a question is open. So this
// goes through the entries as they were, and passes over what has gone.
bool CSelectList::DeleteSelected() {
  const std::vector<Entry> entries = GetAll();
  const bool with_bone_markers = MayDeleteBoneMarkers(entries);
  std::set<int32_t> asked;
  for (const Entry& entry : std::views::reverse(entries)) {
    const SceneItemType type = entry->GetType();
    if (type == SceneItemType::kBone) {
      if (DeleteBoneOrModel(*entry, asked)) Remove(entry);
    } else if (type == SceneItemType::kBoneMarker) {
      if (with_bone_markers) DeleteBoneMarker(*entry);
    } else if (type == SceneItemType::kCustomView && entry->GetObject() != nullptr) {
      if (!GetPrompt().Confirm("Delete currently selected view?")) return false;
      GetToolPane().DeleteCustomView(entry->GetId());
      NoteLastingEdit("Deleting a view");
    }
  }
  GetToolPane().HideGizmos();
  return true;
}
