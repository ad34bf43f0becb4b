/*
 * Hands newly selected items to the bone that was selected first. The selector base class changes
 * the selection on button release, and then the entries added since the press are worked off by
 * type. Markers turn into bone markers, views get attached, and bones of other models are linked
 * for retargeting after the user agrees. Each gift that succeeds is noted as an edit of the
 * leading bone.
 */
#include "workstation/view3d/tools/assigner.h"

#include <algorithm>

#include "workstation/base/text.h"
#include "workstation/document/undo_action.h"
#include "workstation/tracking/model/skeleton.h"
#include "workstation/ui/prompt.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/view3d/selection/surroundings.h"
#include "workstation/view3d/views/custom_view.h"

namespace {

void GiveMarkerToBone(CBone2& bone, const CVector3& position) {
  // The undo action is made before the change, so it can hold the state without the marker.
  DocPushUndo(std::make_unique<CUndoAction>(bone));
  const auto model_lock = bone.LockOwner();
  // The name counts on from the bone's markers: the first gets 1, the next 2. The world position
  // is taken through the inverse bone matrix, so the marker stays where it was seen.
  const auto marker = std::make_shared<CBoneMarker>(
      bone.GetName() + std::to_string(bone.GetMarkerCount() + 1), &bone,
      TransformPoint(position, bone.GetWorldMatrix().Inverse()));
  marker->SetId(bone.GetOwner()->FindUnusedMarkerId());
  bone.GetOwner()->AddMarker(marker, &bone);
}

// False when the two stay as they are.
bool RetargetBone(CBone2& leader, CBone2& repeater) {
  // They are held through the questions.
  const std::shared_ptr<CSkeleton2> source = leader.GetOwner()->shared_from_this();
  const std::shared_ptr<CSkeleton2> target = repeater.GetOwner()->shared_from_this();
  if (source->GetId() == target->GetId()) return false;
  const std::string from = source->GetName();
  const std::string to = target->GetName();
  // Models that are linked already skip this question, and a further pair of bones only brings up
  // the one about scale.
  if (!source->IsLinkedTo(*target) &&
      !GetPrompt().Confirm(Format("Retarget motion from %s to %s ?", from.c_str(), to.c_str()))) {
    return false;
  }
  leader.AttachBone(repeater);
  // Cleared first, so that a No below leaves the model marked as unscaled even if an earlier link
  // had scaled it.
  target->SetRetargetScaled(false);
  if (GetPrompt().Confirm(Format("Scale %s to align with %s?", to.c_str(), from.c_str()))) {
    target->ScaleToReferenceSize(source->GetReferenceSize());
    target->SetRetargetScaled(true);
  }
  target->BumpReaders();
  NoteLastingEdit("Retargeting motion", &leader);
  return true;
}

// False for what can't be given to a bone.
bool GiveToBone(CBone2& bone, const CSelectObject& item) {
  switch (item.GetType()) {
    case SceneItemType::k3DMarker:
      GiveMarkerToBone(bone, item.GetItemPosition());
      return true;
    case SceneItemType::kCustomView:
      // A custom view has copies in several windows, and they must all ride on the bone.
      for (CCustomView* const view : GetToolPane().GetCopiesOfCustomView(item.GetId())) {
        view->AttachToBone(bone);
      }
      NoteLastingEdit("Attaching a view");
      return true;
    case SceneItemType::kBone: {
      const std::shared_ptr<CBone2> other = item.GetBone();
      return other != nullptr && RetargetBone(bone, *other);
    }
    default:
      return false;
  }
}

}  // namespace

void CMarkerAssigner::OnLButtonUp(const SceneWindow& window, MouseFlags flags, QPoint point) {
  C3DSelector::OnLButtonUp(window, flags, point);
  const std::vector<CSelectList::Entry> entries = GetSelectList().GetAll();
  if (entries.empty() || entries[0]->GetType() != SceneItemType::kBone) return;
  // With two entries at the press and four now, entries 2 and 3 are given. Starting at 1 or later
  // keeps the leading bone from being given to itself when nothing was selected at the press.
  for (int i = std::max(count_at_press_, 1); i < std::ssize(entries); ++i) {
    const std::shared_ptr<CBone2> bone = entries[0]->GetBone();
    if (bone != nullptr && GiveToBone(*bone, *entries[i])) NoteModelEdit(*bone);
  }
}
