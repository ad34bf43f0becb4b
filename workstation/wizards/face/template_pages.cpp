/*
 * Three wizard pages that work in turn on one model, the one in the frame's face template slot.
 * The first builds it from selected markers and hands it to the frame, the second writes the
 * labels of a list into its markers, and the third sets the limits of the selected segment. The
 * pages keep no model themselves but fetch it with GetModel or GetModelObject, so the later two
 * rely on the first having filled the slot. Pages that poll, such as the third, start their ticks
 * on entering.
 */
#include "workstation/wizards/face/template_pages.h"

#include <QAbstractItemView>
#include <QComboBox>
#include <QPushButton>
#include <QTreeWidget>
#include <algorithm>
#include <mutex>
#include <utility>

#include "workstation/base/text.h"
#include "workstation/tracking/files/model_file.h"
#include "workstation/tracking/model_placing.h"
#include "workstation/tracking/setup/face_setup.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/qt_text.h"
#include "workstation/view3d/models/skeleton_object.h"
#include "workstation/view3d/objects/markers.h"
#include "workstation/view3d/objects/registry.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/wizards/frame/drawing.h"
#include "workstation/wizards/shared/current_markers.h"

namespace {

CRO3DMarkers& DrawnMarkers() { return *GetRenderObject<CRO3DMarkers>(); }

// Without those that the model wears already, where it stands.
std::shared_ptr<C3DMarkerSet> LeaveOutMarkersOf(const CSkeleton2& model,
                                                const C3DMarkerSet& markers) {
  constexpr float kSame = 0.005F;  // metres; two markers of a face are farther apart
  auto others = std::make_shared<C3DMarkerSet>();
  // Held over the whole loop, so that whoever else takes this lock can't move the model's markers
  // between two comparisons.
  const std::lock_guard guard(model.GetLock());
  for (const auto& marker : markers.GetAll()) {
    // Markers are matched by position, not by name or number. One that lies 3 mm from a marker of
    // the model counts as that marker and drops out, while one 8 mm away is kept.
    const bool is_worn = std::ranges::any_of(model.GetMarkers(), [&](const auto& worn) {
      return Distance(worn->position, marker->position) < kSame;
    });
    if (!is_worn) others->AddMarker(marker);
  }
  return others;
}

constexpr int kCapDrawingHeight = 150;

// "Small", "Medium" and "Large".
constexpr FaceFreedom kFreedomChoices[] = {kSmallFreedom, kMediumFreedom, {0.5F, 0.5F, 2}};

}  // namespace

// --- Creating ---

CFaceWizCreateDlg::CFaceWizCreateDlg(CWizardMainDlg& frame, SharedFaceRun run)
    : ModelPage(FacePage::kCreate, frame, Slot::kFaceTemplate,
                {.next_id = FacePage::kLabels,
                 .step = "Create",
                 .title = "New Facial Capture Template",
                 .subtitle = "Create a new facial capture template from markers"}),
      run_(std::move(run)) {}

// Both sets of instructions are built here, and OnEnterPage shows the one that suits the layout.
// The three hiding buttons act on the markers drawn in the scene, and CreateTemplate later leaves
// out whatever they have hidden.
void CFaceWizCreateDlg::BuildPage(FormRows& rows) {
  AddHost(kViewHost);
  SetControlsWidth(224);
  rows.Heading("Face Template", 1539);
  rows.Note(kCustomInstructions,
            "First select head markers and click Create button to create a new root bone.\n\nThen "
            "select 2 to 3 markers that are close and move together, and click Create button to "
            "create segments. Repeat this process for all markers.");
  rows.Note(kStandardInstructions,
            "Advance to a frame with all markers visible.\n\nSelect head markers and click on "
            "Create button. ");
  rows.Note(0,
            "Seen from the side, the head markers stand clear of the face. Drag a box round the "
            "markers. Hold Ctrl to add more. To drop a segment, click on the line between its "
            "markers and press Delete.");
  rows.Button(kCreate, "Create", [this] { Create(); });
  AddDoneLine(rows);
  auto* const cap = rows.Add(kCap, {}, new WizardDrawing("pictures/cap_markers.svg"));
  cap->setFixedHeight(kCapDrawingHeight);
  cap->setAccessibleName("The head markers are the four on the cap or headband");

  rows.Heading("Marker Selection", 1542);
  rows.Note(1544, "Hide markers that are on neither the head nor the face.");
  rows.Button(kHideSelected, "Hide Selected", [] { DrawnMarkers().HideSelectedMarkers(); });
  rows.Button(kHideUnselected, "Hide Unselected", [] { DrawnMarkers().HideUnselectedMarkers(); });
  rows.Button(kUnhideAll, "Unhide All", [] { DrawnMarkers().ClearHiddenMarkers(); });
}

// A model can be there without a head, since its root bone stays when it has no markers. Create
// then starts over as if there were no model.
bool CFaceWizCreateDlg::HasHead() const {
  return GetModel() != nullptr && GetModel()->GetRootBone()->GetMarkerCount() > 0;
}

// Some have a second bone of their own, so the model's bones tell another number.
int CFaceWizCreateDlg::CountSegments() const {
  // Reads the model without a check, so callers ask HasHead first, as both do here.
  return std::ssize(GetModel()->GetRootBone()->GetChildren());
}

// A custom face needs segments, too.
QPushButton* CFaceWizCreateDlg::GetNextButton() const {
  const bool is_custom = run_->kind == FaceKind::kCustom;
  const bool is_whole = HasHead() && (!is_custom || CountSegments() > 0);
  // Null lets the frame point out its own button for going on. This only guides the eye: whether
  // that button is enabled is up to MayGoOn.
  return is_whole ? nullptr : Item<QPushButton>(kCreate);
}

// Without a head the line is blank. A custom face with its head and two segments reads "Head and 2
// segments created".
void CFaceWizCreateDlg::OnLoadPage() {
  QString text;
  if (HasHead() && run_->kind != FaceKind::kCustom) {
    text = QString("%1 markers identified").arg(GetModel()->GetMarkerCount());
  } else if (HasHead()) {
    text = QString("Head and %1 segments created").arg(CountSegments());
  }
  SetItemText(kDone, text);
}

void CFaceWizCreateDlg::OnEnterPage(bool forward) {
  ShowTake();
  // OnLeavePage has cleared the flag, so a model that is there already gets it back here. A new
  // one gets it in CreateTemplate.
  if (GetModel() != nullptr) GetModel()->editing = true;
  StartTicks();
  // On the way back the instructions are still those that the last forward entry chose.
  if (!forward) return;
  ShowItem(kCustomInstructions, run_->kind == FaceKind::kCustom);
  ShowItem(kStandardInstructions, run_->kind != FaceKind::kCustom);
  RunTakeIn();
  FrameMarkers();
}

// Hiding is a help for this page only, so the later pages see all markers again.
void CFaceWizCreateDlg::OnLeavePage(bool) {
  if (GetModel() != nullptr) GetModel()->editing = false;
  DrawnMarkers().ClearHiddenMarkers();
}

// Cancelling doesn't pass through OnLeavePage. The editing flag can stay, because the frame drops
// the model right afterwards.
void CFaceWizCreateDlg::OnCancelPage() { DrawnMarkers().ClearHiddenMarkers(); }

// A standard layout is done with one successful press. With a custom one the first press makes the
// head, and each later press adds one segment to the same model.
void CFaceWizCreateDlg::Create() {
  const bool is_custom = run_->kind == FaceKind::kCustom;
  const bool has_head = HasHead();
  if (has_head && !is_custom) return GetPrompt().Tell("There are already head markers selected.");
  const std::shared_ptr<C3DMarkerSet> frame = GetCurrentMarkers();
  const std::shared_ptr<C3DMarkerSet> selected = GetSelectedMarkers(*frame);
  // Only the head of a custom face needs three markers. The head of a standard layout and a
  // segment of a custom one pass with two.
  if (selected->GetCount() < (is_custom && !has_head ? 3 : 2)) {
    return GetPrompt().Tell("Not enough markers selected");
  }
  if (!has_head) return CreateTemplate(*frame, *selected);
  // The model has to stand on the markers of this very frame before the next step, which compares
  // positions. In the pose of another frame it would fail to recognise its own markers.
  if (!PutOntoMarkers(*GetModel(), *frame)) {
    return GetPrompt().Tell("This frame doesn't show the head markers. Go to one that does.");
  }
  // A box catches markers of its neighbours, and some people click twice.
  const std::shared_ptr<C3DMarkerSet> others = LeaveOutMarkersOf(*GetModel(), *selected);
  // Counted anew, since the first test included markers that the model wears. Of three selected
  // markers with two worn, one is left, and that makes no segment.
  if (others->GetCount() < 2) {
    return GetPrompt().Tell("Select 2 to 3 markers that the face doesn't have yet.");
  }
  AddFaceSegment(*GetModel(), *others);
  GetModel()->BumpReaders();
}

void CFaceWizCreateDlg::CreateTemplate(C3DMarkerSet& frame, const C3DMarkerSet& head_markers) {
  // This changes the caller's set. Both the search for the layout and the number in the message
  // below then go by visible markers alone.
  DrawnMarkers().RemoveHiddenMarkers(frame);
  // A kind that has a preview is made whole from the frame. The others begin with only the head.
  const std::shared_ptr<CSkeleton2> face = FacePreview(run_->kind)
                                               ? CreateStandardFace(run_->kind, frame, head_markers)
                                               : CreateBareFace(run_->kind, head_markers);
  // Nothing has been handed to the frame yet, so the slot stays as it was. With 41 visible
  // markers, 4 of them selected, the message says 37.
  if (face == nullptr) {
    return GetPrompt().Tell(Format(
        "Could not identify markers.\n\nSelect the head markers only. Besides them the frame "
        "must show all markers of the layout that was chosen, and nothing else; it shows %d.",
        frame.GetCount() - head_markers.GetCount()));
  }
  face->SetId(CSkeleton2::kWizardId);
  face->editing = true;
  // A former model that had lost its head may still be in the slot. The frame clears that one out
  // of the scene, the selection and the undo steps, unless the document holds it.
  frame_.SetWizardModel(slot_, face);

  // The result is null only for an empty slot, and this one has just been filled.
  CROSkeleton& object = *frame_.ShowWizardModel(slot_);
  object.masks.lines = WithWindow(object.masks.lines, 0, true);
  object.masks.label = 0;  // also while it has only its head
  object.SetItemColour(CROSkeleton::kBonesItem, 0x7A7A7A);
  object.SetItemColour(CROSkeleton::kMeshItem, 0xE6E6E6);
}

// --- Labels ---

CFaceWizMarkersDlg::CFaceWizMarkersDlg(CWizardMainDlg& frame)
    : ModelPage(FacePage::kLabels, frame, Slot::kFaceTemplate,
                {.next_id = FacePage::kPolygon,
                 .step = "Labels",
                 .title = "Marker Labeling",
                 .subtitle = "Marker labels can be renamed"}) {}

void CFaceWizMarkersDlg::BuildPage(FormRows& rows) {
  AddHost(kViewHost);
  SetControlsWidth(224);
  auto* const list = rows.Add(kList, {}, new QTreeWidget, true);
  list->setHeaderLabel("Marker Label");
  list->setAccessibleName("Marker labels");
  list->setRootIsDecorated(false);
  // One handler serves both signals: another row moves the highlight, and an edited text renames a
  // marker.
  const FormRows::Handler follow = rows.Edited([this] { FollowList(); });
  QObject::connect(list, &QTreeWidget::currentItemChanged, follow);
  QObject::connect(list, &QTreeWidget::itemChanged, follow);
  QObject::connect(list, &QTreeWidget::itemClicked, list, &QTreeWidget::editItem);
  rows.Button(kLoadLabels, "Load Marker Labels", [this] { LoadLabels(); });
}

void CFaceWizMarkersDlg::OnEnterPage(bool) {
  ShowTake();
  ListLabels();
  GetSelectList().RemoveAll();  // or its table would cover the marker that is pointed out
  WindowMask& markers = GetModelObject()->masks.markers;
  markers = WithWindow(markers, 0, true);
}

void CFaceWizMarkersDlg::OnLeavePage(bool) {
  Item<QTreeWidget>(kList)->setCurrentItem(nullptr);  // which takes over a label being typed
  GetModelObject()->masks.markers = 0;
  // Comes after the list has lost its current item, because that signal runs FollowList, which
  // sets the highlight, too.
  GetModelObject()->SetHighlightedMarker(-1);
}

void CFaceWizMarkersDlg::ListLabels() {
  auto* const list = Item<QTreeWidget>(kList);
  // Clearing and filling the list would otherwise run FollowList in between, which would write the
  // labels of a half-filled list into the model.
  const QSignalBlocker blocker(list);
  list->clear();
  // Row i is marker i. FollowList relies on this order when it writes the labels back.
  for (const auto& marker : GetModel()->GetMarkers()) {
    auto* const item = new QTreeWidgetItem(list, {ToQt(marker->GetName())});
    item->setFlags(item->flags() | Qt::ItemIsEditable);
  }
}

void CFaceWizMarkersDlg::FollowList() {
  const auto* const list = Item<QTreeWidget>(kList);
  // The list can also signal when another page is shown or the model is gone.
  if (frame_.GetCurrentPage() != this || GetModel() == nullptr) return;
  // The signals share a handler that isn't told which row has changed, so all labels are written.
  for (int i = 0; i < list->topLevelItemCount(); ++i) {
    GetModel()->GetMarker(i)->SetName(list->topLevelItem(i)->text(0).toStdString());
  }
  // Without a current item the row is -1, which takes the highlight away.
  GetModelObject()->SetHighlightedMarker(list->currentIndex().row());
  GetModel()->BumpReaders();
}

void CFaceWizMarkersDlg::LoadLabels() {
  FileRequest request{.title = "Open", .filters = {*DataFileFilter(DataKind::kFaceTemplate)}};
  std::shared_ptr<CSkeleton2> other;
  if (!GetPrompt().ChooseFile(request) ||
      !RunGuarded([&] { other = ReadModelFile(request.path).model; })) {
    return;
  }
  // Labels go by place, as far as both models reach. A file with 23 markers renames the first 23
  // of 33 and leaves the other 10 alone.
  for (int i = 0; i < std::min(other->GetMarkerCount(), GetModel()->GetMarkerCount()); ++i) {
    GetModel()->GetMarker(i)->SetName(other->GetMarker(i)->GetName());
  }
  ListLabels();
  // ListLabels keeps the list's signals back, so the highlight and the model's readers are brought
  // up to date by this call.
  FollowList();
}

// --- Degrees of freedom ---

CFaceWizDOFDlg::CFaceWizDOFDlg(CWizardMainDlg& frame)
    : ModelPage(FacePage::kFreedom, frame, Slot::kFaceTemplate,
                {.next_id = FacePage::kOrigin,
                 .step = "Freedom",
                 .title = "Degree of Freedom",
                 .subtitle = "Specify Degree of Freedom for Marker Segments"}) {}

void CFaceWizDOFDlg::BuildPage(FormRows& rows) {
  AddHost(kViewHost);
  SetControlsWidth(224);
  rows.Heading("Degree of Freedom", 1599);
  rows.Note(1600, "Click on the line between a segment's markers, then choose how far they move.");
  rows.Choice(kChoice, "Movement", {"Small", "Medium", "Large"}, &choice_, [this] {
    // The place in the box is the place in kFreedomChoices, so both must keep the same order. With
    // no segment selected, the choice changes no limits.
    if (const auto bone = FirstSelectedBone()) SetFaceFreedom(*bone, kFreedomChoices[choice_]);
  });
  rows.Note(1601,
            "Small suits the nose, Medium the forehead, brows and cheeks, Large the lower lip and "
            "the jaw.");
}

void CFaceWizDOFDlg::OnEnterPage(bool) {
  ShowTake();
  StartTicks();
}

// Polls the selection and shows the limits of the selected segment in the box.
void CFaceWizDOFDlg::OnTick() {
  const auto bone = FirstSelectedBone();
  // An open list is left alone, or a tick would reset the choice under the user's pointer.
  if (bone == nullptr || Item<QComboBox>(kChoice)->view()->isVisible()) return;
  // The search needs the choices in ascending order of this distance. A limit between two of them
  // shows as the wider one, and one beyond the last leaves the box as it is.
  const auto fitting = std::ranges::lower_bound(kFreedomChoices, bone->limits.max_rest_distance, {},
                                                &FaceFreedom::max_rest_distance);
  if (fitting == std::end(kFreedomChoices)) return;
  choice_ = static_cast<int>(fitting - kFreedomChoices);
  Load();
}
