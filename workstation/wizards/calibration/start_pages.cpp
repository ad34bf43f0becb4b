/*
 * Lets the user choose how to calibrate, and prepares the run for it. The data source page keeps a
 * list of camera choices that its tree widget mirrors row by row; a timer, a new search and a
 * change of calibration type all end in the same refilling of that tree. The choices also set
 * which pages follow. Going forward first checks them, and loads the take if one was recorded, and
 * only then are wand, source and cameras handed over. The capture space is read when its page
 * opens and set when it is left.
 */
#include "workstation/wizards/calibration/start_pages.h"

#include <QHeaderView>
#include <QLabel>
#include <QLineEdit>
#include <QTreeWidget>
#include <algorithm>
#include <set>

#include "workstation/cameras/camera_preview.h"
#include "workstation/doors/doc.h"
#include "workstation/reconstruction/capture_space.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/widgets.h"
#include "workstation/wizards/frame/take_files.h"
#include "workstation/wizards/frame/wizard_main.h"

namespace {

// In the order of the captions in the "Size:" choice, since a place in that list is used as an
// index here: place 2 is "400 mm". The 0 at the front stands for no selection.
constexpr int kWandSizes[] = {0, 500, 400, 250, CalibrationRun::kCustomWand};
constexpr int kCameraWatchMilliseconds = 200;

// 0 for one that isn't offered.
int PlaceOfWandSize(int size) {
  const auto found = std::ranges::find(kWandSizes, size);
  return found != std::end(kWandSizes) ? static_cast<int>(found - kWandSizes) : 0;
}

}  // namespace

// --- Welcome ---

CCalWizWelcomeDlg::CCalWizWelcomeDlg(CWizardMainDlg& frame)
    : CWizardPageDlg(CalPage::kWelcome, frame,
                     {.next_id = CalPage::kDataSource,
                      .step = "Start",
                      .title = "Welcome to the Camera Calibration Wizard",
                      .subtitle = "It finds out where each camera stands and how its lens sees.",
                      .header_picture = HeaderPicture::kPerformer}) {}

void CCalWizWelcomeDlg::BuildPage(FormRows& rows) {
  rows.Heading("You need a wand");
  // The 35 % puts the middle marker 175 mm from one end of a 500 mm wand, 140 mm on one of 400 mm
  // and 87.5 mm on one of 250 mm.
  rows.Note(
      0,
      "Best is one with three markers in a straight line: one at each end, 500, 400 or 250 mm "
      "apart, and the third between them, at 35 % of that length from one end. A stick with "
      "a single marker will do as well.");
  rows.Heading("And three markers for the floor");
  rows.Note(0,
            "They are laid in an L, with arms of 400 and 200 mm, once the wand has been waved. Its "
            "corner becomes the origin of all positions.");
  rows.Heading("Before you go on");
  rows.Note(0,
            "Aim and fasten the cameras: one that is moved afterwards must be calibrated again. "
            "Take all other markers out of the room, the L too.");
  rows.Note(0, "Cancel gives the cameras back the calibration that they have now, at any step.");
}

// --- The data source ---

CCalWizDataSourceDlg::CCalWizDataSourceDlg(CWizardMainDlg& frame,
                                           std::shared_ptr<CalibrationRun> run)
    : CWizardPageDlg(CalPage::kDataSource, frame,
                     {.next_id = CalPage::kCaptureVolume,
                      .step = "Cameras",
                      .title = "Cameras and Wand",
                      .subtitle = "Select minimum of 3 Lumora cameras to calibrate."}),
      run_(std::move(run)) {
  watch_.setInterval(kCameraWatchMilliseconds);
}

void CCalWizDataSourceDlg::BuildPage(FormRows& rows) {
  BuildCameraList(rows);
  SetControlsWidth(360);
  rows.Heading("Calibration Type");
  rows.Radios({{kFullCalibration, "Full Calibration"},
               {kGroundPlaneOnly, "Set Ground Plane Only"},
               {kRecordedData, "Previously Recorded Data"}},
              &type_, [this] { TickForType(); });
  rows.Text(kFile, "File:", &file_)->setPlaceholderText("CalibPoint.pt2");
  rows.Button(kBrowse, "Browse", [this] { BrowseForTake(file_, "CalibPoint.pt2"); });
  rows.Note(0,
            "A full calibration begins anew with the wand. The ground plane alone keeps it, and "
            "only moves floor and origin. Recorded data is a take of one waved marker.");

  rows.Heading("Wand");
  rows.Radios({{kThreeMarkerWand, "3 Marker Wand"}, {kOneMarkerWand, "1 Marker Wand"}},
              &one_marker_);
  // Both functions work with places in kWandSizes, so captions and sizes must be changed together.
  // A size that isn't in the table shows as "Select a wand size".
  rows.Choice(kWandSize, "Size:",
              {"Select a wand size", "500 mm", "400 mm", "250 mm",
               "Custom: Enter size in Wand Capture page"},
              {[this] { return PlaceOfWandSize(wand_size_); },
               [this](int place) { wand_size_ = kWandSizes[place]; }});
  rows.Note(0,
            "The size is the distance between the centres of the two outer markers. With one "
            "marker, lengths come from the L on the floor.");
  rows.Button(kEnumerate, "Enumerate Cameras", [this] { EnumerateCameras(); });
  ShowItem(kEnumerate, false);
}

void CCalWizDataSourceDlg::BuildCameraList(FormRows& rows) {
  auto* const list = new QTreeWidget;
  AddPicture(kCameraList, list);
  list->setAccessibleName("Connected cameras");
  list->setHeaderLabels({"Camera", "Label"});
  list->header()->resizeSection(0, 200);
  list->setRootIsDecorated(false);
  // Row i of the list must be element i of cameras_, which holds because ShowCameras fills the
  // list in that order. Sorting the widget alone would give the ticks to the wrong cameras.
  const auto take_ticks = [this, list] {
    for (int i = 0; i < list->topLevelItemCount(); ++i) {
      cameras_[i].checked = list->topLevelItem(i)->checkState(0) == Qt::Checked;
    }
  };
  QObject::connect(list, &QTreeWidget::itemChanged, rows.Edited(take_ticks));

  QLabel* const note = MakeLabel({}, Theme::Role::kWarning);
  note->setWordWrap(true);
  AddPicture(kNoCamerasNote, note, false);

  const auto follow_cameras = [this] {
    // Copied first because the refresh works on cameras_ itself, and ShowNewCameras needs the
    // former ticks.
    const CameraChoices before = cameras_;
    if (RefreshCameraListIfChanged(cameras_)) ShowNewCameras(before);
  };
  QObject::connect(&watch_, &QTimer::timeout, rows.Edited(follow_cameras));
}

// Starts the search anew with an empty list, but keeps the old choices long enough to carry the
// user's ticks over. If no device is found the list stays empty, and OnLoadPage shows the note
// instead.
void CCalWizDataSourceDlg::EnumerateCameras() {
  frame_.SetCamerasRunning(false);
  search_ = {};
  const CameraChoices before = std::exchange(cameras_, {});
  // With no device at all, filling would wait for seconds.
  if (IsAnyDeviceFound()) FillCameraList(cameras_, SceneItemType::kLumoraCam);
  ShowNewCameras(before);
}

void CCalWizDataSourceDlg::ShowNewCameras(const CameraChoices& before) {
  SelectCameraListItems(cameras_, SceneItemType::kLumoraCam);
  for (const CameraChoice& old : before) {
    // A camera in left_out_ lost its tick to the ground plane rule and not to the user, so it
    // isn't carried over as unticked. TickForType decides about it again below.
    if (old.checked || left_out_.contains(old.camera)) continue;
    for (CameraChoice& choice : cameras_) {
      // Compared by id, because a new search can yield another object for the same camera.
      if (choice.camera->GetId() == old.camera->GetId()) choice.checked = false;
    }
  }
  left_out_.clear();
  TickForType();
}

// First gives back the ticks that an earlier call took, and then applies the rule for the present
// type, so that it can be called repeatedly. Say A and B are in use and C is ticked too: choosing
// the ground plane unticks C and notes it in left_out_, and going back to a full calibration ticks
// it again. If none of the listed cameras is in use, all ticks stay, as otherwise nothing would be
// left to choose.
void CCalWizDataSourceDlg::TickForType() {
  for (CameraChoice& choice : cameras_) choice.checked |= left_out_.contains(choice.camera);
  left_out_.clear();
  const auto is_in_use = [in_use = SerialsInUse()](const CameraChoice& choice) {
    return std::ranges::count(in_use, choice.camera->GetId()) > 0;
  };
  if (type_ == Type::kGroundPlane && std::ranges::any_of(cameras_, is_in_use)) {
    for (CameraChoice& choice : cameras_) {
      // The exchange unticks the camera and tells whether it was ticked. One that the user had
      // unticked already isn't noted, so it won't be ticked again later.
      if (is_in_use(choice) || !std::exchange(choice.checked, false)) continue;
      left_out_.insert(choice.camera);
    }
  }
  ShowCameras();
}

void CCalWizDataSourceDlg::ShowCameras() {
  auto* const list = Item<QTreeWidget>(kCameraList);
  list->clear();
  for (const CameraChoice& choice : cameras_) {
    auto* const item =
        new QTreeWidgetItem({ToQt(choice.camera->name), QString("Camera %1").arg(choice.number)});
    // Tick and height are set before the item joins the list, so that they don't raise itemChanged
    // and start take_ticks while the list is being filled.
    item->setCheckState(0, choice.checked ? Qt::Checked : Qt::Unchecked);
    item->setSizeHint(0, {0, list->fontMetrics().height() + Theme::kStep});  // or the boxes touch
    list->addTopLevelItem(item);
  }
}

void CCalWizDataSourceDlg::OnLoadPage() {
  const bool is_live = type_ != Type::kRecorded;
  for (const int id : {kCameraList, kThreeMarkerWand, kOneMarkerWand}) EnableItem(id, is_live);
  for (const int id : {kFile, kBrowse}) EnableItem(id, !is_live);
  EnableItem(kWandSize, is_live && !one_marker_);
  ShowItem(kNoCamerasNote, is_live && cameras_.empty());
  SetItemText(kNoCamerasNote, search_.IsUnderWay()
                                  ? "Looking for cameras…"
                                  : "No cameras were found. Check their power and cables; they "
                                    "appear here as soon as they answer.");
  if (frame_.GetCurrentPage() == this) ChooseRoute();
}

// Sets the successors of two later pages, as they depend on what is chosen here. Recorded data
// goes from the capture volume straight to the calculation. Live routes pass the preview, and then
// go to the ground plane, the capture with one marker or the wand module. The ground plane is
// tested first, so the kind of wand has no influence on that route.
void CCalWizDataSourceDlg::ChooseRoute() {
  frame_.SetPageNextId(CalPage::kPreview, type_ == Type::kGroundPlane ? CalPage::kGroundPlane
                                          : one_marker_               ? CalPage::kWandCapture
                                                                      : CalPage::kWandModule);
  frame_.SetPageNextId(CalPage::kCaptureVolume,
                       type_ == Type::kRecorded ? CalPage::kCalculation : CalPage::kPreview);
}

// Recorded data needs no ticked camera. Otherwise one marker asks for three cameras and the
// three-marker wand for two, and the ground plane goes by the same choice of wand.
bool CCalWizDataSourceDlg::MayGoOn() const {
  const auto ticked = std::ranges::count_if(cameras_, &CameraChoice::checked);
  return type_ == Type::kRecorded || ticked >= (one_marker_ ? 3 : 2);
}

void CCalWizDataSourceDlg::OnEnterPage(bool forward) {
  // A camera that was plugged in again is a new device, though the count is the same.
  const bool has_lost_one = std::ranges::any_of(
      cameras_, [](const CameraChoice& choice) { return IsDisconnectedCamera(*choice.camera); });
  // A lost camera leads to a new search in either direction, an empty list only on the way
  // forward.
  if (has_lost_one || (forward && cameras_.empty())) EnumerateCameras();
  // The run may hold a size that isn't offered here; it becomes 0, so that the user has to choose
  // again.
  wand_size_ = kWandSizes[PlaceOfWandSize(run_->GetWandSize())];
  watch_.start();
}

// Going back is never held up. A wand size is demanded only for a full calibration with three
// markers; recorded data has no cameras to check and depends on its take alone.
bool CCalWizDataSourceDlg::CanLeavePage(bool forward) {
  if (!forward) return true;
  if (type_ == Type::kRecorded) return LoadRecordedData();
  if (type_ == Type::kFull && !one_marker_ && wand_size_ == 0) {
    GetPrompt().Tell("Please select a valid wand size");
    return false;
  }
  return ConfirmSynchronisation();
}

// Takes the ticked cameras as synchronised when no two share a number: 1, 2, 3 passes, while 1, 2,
// 2 brings up the question. Unticked cameras don't count. If the user declines, the page stays,
// and the next attempt first sorts the list and shows it again before checking.
bool CCalWizDataSourceDlg::ConfirmSynchronisation() {
  if (std::exchange(syncWarningDeclined, false)) {
    SortCameraList(cameras_);
    ShowCameras();
  }
  std::set<int32_t> numbers;
  const bool synchronised = std::ranges::all_of(cameras_, [&](const CameraChoice& choice) {
    return !choice.checked || numbers.insert(choice.number).second;
  });
  GetHost().PostMessage(HostMessage::kSynchronised, synchronised);
  syncWarningDeclined =
      !synchronised && !GetPrompt().Confirm(
                           "Cameras are not synchronized.\nPlease check sync cable connections.\n\n"
                           "Do you want to continue anyway?");
  return !syncWarningDeclined;
}

bool CCalWizDataSourceDlg::LoadRecordedData() {
  // The same file isn't read again when the user comes back and goes on. Another path, or an empty
  // one, goes through LoadWizardTake, and without a take from it the run stays as it was and the
  // page open.
  if (!file_.empty() && run_->GetTake().path == file_) return true;
  std::optional<C2DTakeBody> body = LoadWizardTake(file_);
  if (!body) return false;
  run_->SetSource(CalibrationRun::Source::kRecordedMarker);
  run_->SetTake({std::move(*body), DocGet2DManagerFlag() != 0, file_});
  return true;
}

void CCalWizDataSourceDlg::OnLeavePage(bool forward) {
  watch_.stop();
  if (!forward) return;
  run_->SetWandSize(wand_size_);
  // LoadRecordedData has already set source and take, and the cameras stay as they are.
  if (type_ == Type::kRecorded) return;
  using enum CalibrationRun::Source;
  run_->SetSource(one_marker_ ? kOneMarker : kThreeMarkers);
  SetAppMode(AppMode::kCapture);
  DocResumeLiveData();
  UseTickedCameras();
}

// The run is told of the cameras in any case, but the document's are replaced only when the set
// differs or a ticked camera is to have another number. So going on a second time with the same
// choice leaves the active cameras alone.
void CCalWizDataSourceDlg::UseTickedCameras() {
  CalibrationRun::Cameras ticked, active;
  bool get_other_numbers = false;
  for (const CameraChoice& choice : cameras_) {
    if (!choice.checked) continue;
    ticked.insert(choice.camera);
    get_other_numbers |= choice.camera->number != choice.number;
  }
  for (int i = 0; const auto camera = DocGetCamera(i); ++i) active.insert(camera);
  run_->SetCameras(ticked);
  if (ticked == active && !get_other_numbers) return;

  SetCameraImageMode(-1, false);  // images go by the cameras' slots, which are about to change
  ApplyCameraListSelection(cameras_);
}

// --- The capture space ---

CCalWizCaptureVolumeDlg::CCalWizCaptureVolumeDlg(CWizardMainDlg& frame)
    : CWizardPageDlg(CalPage::kCaptureVolume, frame,
                     {.next_id = CalPage::kPreview,
                      .step = "Volume",
                      .title = "Capture Volume",
                      .subtitle = "Choose what the cameras are set up for.",
                      .header_picture = HeaderPicture::kPerformer}) {}

void CCalWizCaptureVolumeDlg::BuildPage(FormRows& rows) {
  rows.Radios({{kFullBody, "Full Body Capture - Large Capture Volume"},
               {kFacial, "Facial Capture - Small Capture Volume"}},
              &space_);
  rows.Heading("Full body");
  rows.Note(0,
            "The cameras stand some metres from the performer, around a floor that can be walked "
            "on. The L has a long arm of 400 mm and lies on the floor.");
  rows.Heading("Face");
  rows.Note(0,
            "The cameras stand about a metre from the face. Their light is dimmed, and markers may "
            "be small and close together. The L has a long arm of 200 mm and lies on a table.");
}

// Applies in both directions, so a choice made before going back is kept; OnEnterPage reads it
// again.
void CCalWizCaptureVolumeDlg::OnLeavePage(bool) { SetCaptureSpace(space_); }
