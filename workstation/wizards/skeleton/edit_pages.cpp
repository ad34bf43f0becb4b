/*
 * Lets the user correct a skeleton by hand: one page sets bone lengths and the offset of a thigh,
 * the other a marker's place on its bone. On each tick a page takes up the selected item and calls
 * Load to show it. Edits go back through EditBone or EditMarker, which first make sure that the
 * item shown is still the selected one. The model holds metres and the fields whole millimetres,
 * so values are converted on both ways.
 */
#include "workstation/wizards/skeleton/edit_pages.h"

#include "workstation/tracking/model/skeleton.h"
#include "workstation/ui/form_rows.h"
#include "workstation/view3d/models/skeleton_object.h"
#include "workstation/view3d/objects/markers.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/wizards/shared/current_markers.h"
#include "workstation/wizards/skeleton/body_measures.h"
#include "workstation/wizards/skeleton/number_fields.h"
#include "workstation/wizards/skeleton/skeleton_run.h"

namespace {

constexpr int kLengthGroup = 1379;
constexpr int kShortestLength = 10;  // millimetres
constexpr int kLongestLength = 1000;

// A typed 123 is stored as 0.123 m, which may come back as slightly less than 123 mm. Plain
// truncation would then show 122.
int ToMillimetres(float metres) { return CutOffToWhole(1000 * metres); }
float FromMillimetres(int millimetres) { return static_cast<float>(millimetres) / 1000; }

void AddOffsetFields(FormRows& rows, const QString& heading, const Binding<CVector3>& offset) {
  constexpr std::pair<const char*, float CVector3::*> kAxes[] = {
      {"X", &CVector3::x}, {"Y", &CVector3::y}, {"Z", &CVector3::z}};
  rows.Heading(heading, kOffsetGroup);
  // Axes and field ids are matched by position, so both lists have to keep the order x, y, z.
  for (size_t i = 0; i < kOffsetFields.size(); ++i) {
    const auto axis = kAxes[i].second;
    // The callbacks hold copies of the binding and the axis, because they run long after this
    // function has returned.
    AddLengthField(rows, kOffsetFields[i], kAxes[i].first, {-kLongestLength, kLongestLength, "mm"},
                   {[=] { return ToMillimetres(offset.get().*axis); },
                    [=](int millimetres) {
                      // Starts from the exact vector, so the two other axes keep their fractions
                      // of a millimetre. Building it from the fields would cut 12.7 mm to 12 on an
                      // axis that nobody touched.
                      CVector3 changed = offset.get();
                      changed.*axis = FromMillimetres(millimetres);
                      offset.set(changed);
                    }});
  }
}

void EnableOffsetFields(Form& page, bool enabled) {
  page.EnableItem(kOffsetGroup, enabled);
  for (const int id : kOffsetFields) page.EnableItem(id, enabled);
}

}  // namespace

CSkelWizBoneEditDlg::CSkelWizBoneEditDlg(CWizardMainDlg& frame)
    : ModelPage(SkeletonPage::kBoneEdit, frame, Slot::kSkeleton,
                {.next_id = SkeletonPage::kMarkerEdit,
                 .step = "Bones",
                 .title = "Bone Edit",
                 .subtitle = "Adjust the bone length"}) {}

void CSkelWizBoneEditDlg::BuildPage(FormRows& rows) {
  AddHost(kViewHost);
  SetControlsWidth(224);
  rows.Note(1248, "Click on the bone you want to adjust then enter the value.");
  rows.Check(kSymmetrical, "Symmetrical", &symmetrical_, [this] { ApplySymmetry(); });

  rows.Heading("Bone Length", kLengthGroup);
  // The range starts at 0 so that the field can show that no bone is selected. OnLoadPage raises
  // it to 10 mm for a bone.
  AddLengthField(rows, kLength, "Length", {0, kLongestLength, "mm"},
                 {[this] { return bone_ != nullptr ? ToMillimetres(bone_->GetLength()) : 0; },
                  [this](int length) {
                    EditBone([=](CBone2& bone) { bone.SetLength(FromMillimetres(length)); });
                  }});
  AddOffsetFields(rows, "Bone Offset",
                  {[this] { return bone_ != nullptr ? bone_->GetPosition() : CVector3(); },
                   [this](CVector3 offset) {
                     EditBone([=](CBone2& bone) { bone.SetScaledOffset(offset, true); });
                   }});
  // This resets the whole skeleton, not just the selected bone, and so works without a selection.
  rows.Button(kReset, "Reset", [this] {
    GetModel()->ResetToReference();
    GetModel()->BumpReaders();
  });
}

void CSkelWizBoneEditDlg::OnEnterPage(bool) {
  ShowTake();
  ShowFrontView();
  // Replaces whatever symmetry another page has left in the model, such as that of orientation
  // from the fitting page.
  ApplySymmetry();
  bone_ = nullptr;
  StartTicks();
}

void CSkelWizBoneEditDlg::OnTick() {
  std::shared_ptr<CBone2> selected = FirstSelectedBone();
  // Clicking on a bone of another skeleton leaves the last one on show, but EditBone then refuses
  // changes, since it is no longer the selected one. Selecting nothing clears it.
  if (selected == nullptr || selected->GetOwner() == GetModel().get()) bone_ = std::move(selected);
  Load();
}

void CSkelWizBoneEditDlg::OnLoadPage() {
  const bool has_bone = bone_ != nullptr;
  SetItemRange(kLength, has_bone ? kShortestLength : 0, kLongestLength);
  for (const int id : {kSymmetrical, kLengthGroup, kLength}) EnableItem(id, has_bone);
  // Only the thighs have an offset that can be edited; for any other bone the three fields show it
  // but stay disabled.
  EnableOffsetFields(*this, has_bone && (bone_->code == SegmentCode::kLeftThigh ||
                                         bone_->code == SegmentCode::kRightThigh));
}

void CSkelWizBoneEditDlg::ApplySymmetry() {
  // Zero switches off every kind of symmetry, not only that of lengths.
  GetModel()->symmetry = symmetrical_ ? CSkeleton2::kSymmetricLengths : 0;
}

void CSkelWizBoneEditDlg::EditBone(const std::function<void(CBone2&)>& edit) {
  // bone_ is only as fresh as the last tick, so a value that is entered just after a click
  // elsewhere would otherwise land on the former bone. Null is tested on its own, because two
  // nulls would compare as equal.
  if (bone_ == nullptr || bone_ != FirstSelectedBone()) return;
  edit(*bone_);
  GetModel()->SetTrackCount(1);
}

// --- Markers ---

CSkelWizMarkerEditDlg::CSkelWizMarkerEditDlg(CWizardMainDlg& frame)
    : ModelPage(SkeletonPage::kMarkerEdit, frame, Slot::kSkeleton,
                {.next_id = SkeletonPage::kReview,
                 .step = "Markers",
                 .title = "Marker Edit",
                 .subtitle = "Adjust the marker position"}) {}

void CSkelWizMarkerEditDlg::BuildPage(FormRows& rows) {
  AddHost(kViewHost);
  SetControlsWidth(224);
  rows.Note(1248, "Click on the marker you want to adjust then enter the value.");
  AddOffsetFields(rows, "Marker Offset",
                  {[this] { return marker_ != nullptr ? marker_->GetLocalPosition() : CVector3(); },
                   [this](CVector3 offset) {
                     EditMarker([=](CBoneMarker& marker) { marker.SetLocalPosition(offset); });
                   }});
  // Unlike the button on the bone page, this one resets only the selected marker.
  rows.Button(kReset, "Reset", [this] { EditMarker(&CBoneMarker::ResetLocalPosition); });
}

void CSkelWizMarkerEditDlg::OnEnterPage(bool) {
  ShowTake();
  ShowFrontView();
  // MarkersOnTop is shared with other pages, so OnLeavePage has to clear it again, whichever way
  // the user goes.
  MarkersOnTop = true;
  GetModelObject()->SetDisplayMode(SkeletonDisplayMode::kMarkersOnTop);
  frame_.SelectTool(CWizardMainDlg::Tool::kMove);
  marker_ = nullptr;
  StartTicks();
}

void CSkelWizMarkerEditDlg::OnLeavePage(bool) {
  MarkersOnTop = false;
  GetModelObject()->SetDisplayMode(SkeletonDisplayMode::kNormal);
  frame_.SelectTool(CWizardMainDlg::Tool::kSelect);
}

std::shared_ptr<CBoneMarker> CSkelWizMarkerEditDlg::FindSelectedMarker() const {
  const CSelectList::Entry entry =
      GetSelectList().GetAt(GetSelectList().FindType(SceneItemType::kBoneMarker));
  // The selection may hold no marker at all, so the entry is tested before its bone is asked for
  // the owner.
  const bool is_own = entry != nullptr && entry->GetBone()->GetOwner() == GetModel().get();
  return is_own ? entry->GetBoneMarker() : nullptr;
}

void CSkelWizMarkerEditDlg::OnTick() {
  // Unlike on the bone page, selecting a marker of another skeleton empties the fields, because
  // the search gives null for it.
  marker_ = FindSelectedMarker();
  Load();
}

void CSkelWizMarkerEditDlg::OnLoadPage() {
  EnableOffsetFields(*this, marker_ != nullptr);
  EnableItem(kReset, marker_ != nullptr);
}

void CSkelWizMarkerEditDlg::EditMarker(const std::function<void(CBoneMarker&)>& edit) {
  // The same guard as in EditBone, against a selection that has changed since the last tick.
  if (marker_ == nullptr || marker_ != FindSelectedMarker()) return;
  edit(*marker_);
  GetModel()->BumpReaders();
}
