/*
 * Captures the waved wand, on one page for a single marker and on another for three. The first
 * page runs its own sequence, from ready through an optional countdown and the capture to done,
 * driven by a timer, and leaves the take in the run. The second embeds the wand module's dialog
 * and lets the module do the work, while its timer keeps the module updated. Both draw over the
 * live views, can save their recording on the way forward, and have to end recording and overlays
 * when they are left.
 */
#include "workstation/wizards/calibration/wand_pages.h"

#include <QCheckBox>
#include <QProgressBar>
#include <QPushButton>

#include "workstation/calibration-modules/wand/wand_module.h"
#include "workstation/calibration-modules/windows/calibration_dialog.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/lumora_camera.h"
#include "workstation/cameras/recording.h"
#include "workstation/cameras/time_base.h"
#include "workstation/cameras/windows/video_pane.h"
#include "workstation/data/takes-2d/stream_manager_2d.h"
#include "workstation/doors/doc.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/theme.h"
#include "workstation/wizards/calibration/wand_views.h"
#include "workstation/wizards/frame/take_files.h"
#include "workstation/wizards/frame/wizard_main.h"

namespace {

constexpr int kWandTicksPerSecond = 10;
// Indexed by the place in the "Speed" choice, so the order must match its captions: "Fast" is
// place 1 and lasts 60 seconds.
constexpr int kWandSeconds[] = {30, 60, 90, 120};

CWizardPageDlg::Setup WandPageSetup(int next_id) {
  return {.next_id = next_id,
          .step = "Wand",
          .title = "Wand Capture",
          .subtitle = "Wave the calibration wand in the capture volume."};
}

void ForBoundCameras(const std::function<void(CLumoraCam&)>& act) {
  for (int i = 0; const auto camera = DocGetCamera(i, SceneItemType::kLumoraCam); ++i) {
    // The cast relies on the type passed to DocGetCamera, which admits only cameras of this class.
    act(static_cast<CLumoraCam&>(*camera));
  }
}

// The names of the cameras in use that the wand module knows nothing of, as one list.
std::string ListUnwandedCameras() {
  std::string names;
  ForBoundCameras([&](const CLumoraCam& camera) {
    if (DocGetWandModule()->SampleCount(camera.GetId()) > 0) return;
    names += (names.empty() ? "" : ", ") + camera.name;
  });
  return names;
}

}  // namespace

// --- One marker ---

CCalWizWandCaptureDlg::CCalWizWandCaptureDlg(CWizardMainDlg& frame,
                                             std::shared_ptr<CalibrationRun> run)
    : CWizardPageDlg(CalPage::kWandCapture, frame, WandPageSetup(CalPage::kCalculation)),
      run_(std::move(run)) {
  ticks_.setInterval(1000 / kWandTicksPerSecond);
}

void CCalWizWandCaptureDlg::BuildPage(FormRows& rows) {
  AddHost(kCameraViews);
  rows.Heading("Speed");
  rows.Choice(kSpeed, {}, {"Very Fast (Less Accurate)", "Fast", "Medium", "Slow (More Accurate)"},
              &speed_);
  Item(kSpeed)->setAccessibleName("Speed");
  Item(kSpeed)->setToolTip("The capture lasts 30, 60, 90 or 120 seconds");
  rows.Number(kStartDelay, "Start in", {0, 60, "s"}, &start_delay_);
  // One button starts and stops; OnLoadPage gives it the caption and the pressed look that suit
  // the state.
  QPushButton* const start =
      rows.Button(kStartCapture, {}, [this] { IsBusy() ? Stop() : StartCountdown(); });
  start->setCheckable(true);
  Theme::SetRole(start, Theme::Role::kLarge);
  rows.Value(kStatus, "Status");
  rows.Add(kProgress, {}, new QProgressBar)->setTextVisible(false);
  rows.Note(0,
            "Move the marker evenly through all of the volume, from the floor to above your head, "
            "until its path covers each camera's picture. Don't stand between it and the cameras.");
  rows.Stretch();
  rows.Check(kSaveTake, "Save Calibration Point", &saves_take_)
      ->setToolTip("Keeps the capture in a file, to calibrate from it later");

  QObject::connect(&ticks_, &QTimer::timeout, rows.Edited([this] { OnTick(); }));
}

int CCalWizWandCaptureDlg::GetDuration() const { return kWandSeconds[speed_]; }

void CCalWizWandCaptureDlg::OnLoadPage() {
  constexpr const char* kStates[] = {"Ready", "Waiting", "Capturing", "Done"};
  SetItemText(kStatus, kStates[static_cast<int>(state_)]);
  SetItemText(kStartCapture, IsBusy() ? "Stop Capture" : "Start Capture");
  Item<QPushButton>(kStartCapture)->setChecked(IsBusy());
  for (const int id : {kSpeed, kStartDelay}) EnableItem(id, !IsBusy());

  auto* const progress = Item<QProgressBar>(kProgress);
  // Counted in ticks: at 60 seconds the range is 600, and 12.5 seconds into the capture the bar
  // stands at 125.
  progress->setRange(0, GetDuration() * kWandTicksPerSecond);
  progress->setValue(state_ == State::kDone        ? progress->maximum()
                     : state_ == State::kCapturing ? int(GetCaptureTime() * kWandTicksPerSecond)
                                                   : 0);
}

QPushButton* CCalWizWandCaptureDlg::GetNextButton() const {
  return state_ == State::kDone ? nullptr : Item<QPushButton>(kStartCapture);
}

// The overlay follows the state, so a change during a capture should go through here; otherwise
// the views would go on drawing as if it were still running.
void CCalWizWandCaptureDlg::SetState(State state) {
  state_ = state;
  WandOverlayMode = state == State::kCapturing ? WandOverlay::kCapturing : WandOverlay::kPath;
}

// The former take is dropped before the delay begins, so stopping during the countdown doesn't
// bring it back. With a delay of 0 the capture starts at once and the waiting state is skipped.
void CCalWizWandCaptureDlg::StartCountdown() {
  Store();
  DocRemoveScratch2DTake();
  run_->SetTake({});
  captured_ = false;
  frame_.GetCameraViews().ClearImageModes(-1);
  if (start_delay_ == 0) return StartCapture();
  countdown_.setRemainingTime(start_delay_ * 1000);
  ticks_.start();
  SetState(State::kWaiting);
}

// Reached from the countdown or directly from the button. The timer stops first, so that each
// early return leaves the page ready and without ticks.
void CCalWizWandCaptureDlg::StartCapture() {
  ticks_.stop();
  if (!MayChangeCameras()) return SetState(State::kReady);
  EraseWandPaths(frame_);
  frame_.SetCamerasRunning(true);
  if (!SetRecordingState(true, true)) return SetState(State::kReady);
  ForBoundCameras(
      [this](CLumoraCam& camera) { camera.BeginCalibrationCollection(GetDuration() + 1); });
  ticks_.start();
  SetState(State::kCapturing);
}

void CCalWizWandCaptureDlg::OnTick() {
  if (GetHost().IsHeldUp()) return;  // as TakeTimer does
  if (state_ == State::kWaiting) {
    if (countdown_.hasExpired()) StartCapture();
    return;
  }
  // The main window's commands can end the recording, too.
  if (!Recording::Get().IsRunning() || GetCaptureTime() >= GetDuration()) Stop();
}

// Stopping during the countdown only returns to ready. After a capture the recording ends first,
// and then the take is read from the stream and given to the run.
void CCalWizWandCaptureDlg::Stop() {
  ticks_.stop();
  if (state_ != State::kCapturing) return SetState(State::kReady);
  EndScratchTake();
  ForBoundCameras([](CLumoraCam& camera) { camera.EndCalibrationCollection(); });
  run_->SetTake(
      {CurrentDocument().Get2DTakes()->GetTakeStream().GetTake(), DocGet2DManagerFlag() != 0, {}});
  // A capture without frames still ends as done, but CanLeavePage then has nothing to save.
  captured_ = run_->GetTake().body.GetFrameCount() > 0;
  SetState(State::kDone);
}

void CCalWizWandCaptureDlg::OnEnterPage(bool) {
  ShowWandViews(frame_, Item(kCameraViews), WandOverlay::kPath, 1);
  frame_.SetCamerasRunning(true);
  // Meanwhile the cameras or the route may have changed.
  if (run_->GetTake().body.GetFrameCount() == 0) {
    captured_ = false;
    state_ = State::kReady;
  }
}

bool CCalWizWandCaptureDlg::CanLeavePage(bool forward) {
  if (!forward || !saves_take_ || !captured_) return true;
  // A saved take clears the flag, so passing this page again doesn't save it twice. If saving
  // fails the flag stays, the page remains open and the next attempt tries again.
  captured_ = !SaveWandTake();
  return !captured_;
}

void CCalWizWandCaptureDlg::OnLeavePage(bool forward) {
  if (forward) frame_.SetCamerasRunning(false);
  HideWandViews(frame_);
}

void CCalWizWandCaptureDlg::OnCancelPage() {
  // A running capture must end before the cameras are stopped; passing true below then stops them
  // as on the way forward.
  if (IsBusy()) Stop();
  OnLeavePage(true);
}

// --- Three markers ---

CCalWizCorvCalibDlg::CCalWizCorvCalibDlg(CWizardMainDlg& frame, std::shared_ptr<CalibrationRun> run)
    : CWizardPageDlg(CalPage::kWandModule, frame, WandPageSetup(CalPage::kLines)),
      run_(std::move(run)) {
  ticks_.setInterval(1000 / kWandTicksPerSecond);
}

CCalWizCorvCalibDlg::~CCalWizCorvCalibDlg() {
  // The dialog comes from the wand module and is only borrowed. Without this, Qt would delete it
  // together with the widgets of the page that it sits in.
  if (module_dialog_ != nullptr) module_dialog_->setParent(nullptr);
}

void CCalWizCorvCalibDlg::BuildPage(FormRows& rows) {
  using Dialog = cCorvCalibrationDialog;
  AddHost(kCameraViews);
  SetControlsWidth(380);
  cModuleCorvCalibration& wand = *DocGetWandModule();
  module_dialog_ = wand.GetDialogForPage(cModuleCorvCalibration::kCalibrationDialog, GetWindow());
  if (module_dialog_ != nullptr) {
    rows.Add(cModuleCorvCalibration::kCalibrationDialog, {}, module_dialog_.data(), true);
    module_dialog_->setContentsMargins({});
    module_dialog_->show();
    const auto button = [this](int id) {
      // The dialog's buttons carry their control numbers as object names, and are found by these.
      // The result is used unchecked below, so each number must belong to a button of the dialog.
      return module_dialog_->findChild<QPushButton*>(QString::number(id));
    };
    button(Dialog::kBlockVisible)->hide();
    button(Dialog::kBlockVisible)->setEnabled(false);
    button(Dialog::kStartWanding)->setDefault(false);  // Enter presses nothing here
    for (const int id : {Dialog::kStartWanding, Dialog::kReset, Dialog::kCalculate}) {
      // The dialog handles the click itself. The handler here is empty, since only what
      // rows.Edited does around it is wanted.
      QObject::connect(button(id), &QPushButton::clicked, rows.Edited([] {}));
    }
    QObject::connect(button(Dialog::kApplyResult), &QPushButton::clicked,
                     rows.Edited([this] { run_->NoteWandResult(); }));
  }
  rows.Check(kSaveTake, "Save Calibration Point", &saves_take_,
             [this] { GetHost().SendMessage(HostMessage::kRecordWandDataIfWanding, saves_take_); })
      ->setToolTip("Keeps the wanding in a file; tick it before you begin");
  QObject::connect(&ticks_, &QTimer::timeout, rows.Edited([] { DocGetWandModule()->Update(); }));
}

// While the wand is waved or the solver works, that is Next, which can't be pressed yet.
QPushButton* CCalWizCorvCalibDlg::GetNextButton() const {
  using Dialog = cCorvCalibrationDialog;
  if (MayGoOn() || module_dialog_ == nullptr) return nullptr;
  const auto button = [this](int id) {
    return module_dialog_->findChild<QPushButton*>(QString::number(id));
  };
  const LockedWandEngine engine = DocGetWandModule()->GetEngine();
  if (!engine) return button(Dialog::kStartWanding);
  if (engine->GetState() == WandState::kError) return button(Dialog::kReset);
  if (engine->GetState() > WandState::kWandingComplete) {
    if (engine->GetDisplay().IsReadyToApply()) return button(Dialog::kApplyResult);
    return engine->IsSolverRunning() ? nullptr : button(Dialog::kCalculate);
  }
  if (engine->GetDisplay().grade >= DocGetWandModule()->GetSettings().level) {
    return button(Dialog::kCalculate);
  }
  return engine->GetState() == WandState::kWanding ? nullptr : button(Dialog::kStartWanding);
}

void CCalWizCorvCalibDlg::OnEnterPage(bool) {
  ShowWandViews(frame_, Item(kCameraViews), WandOverlay::kThreeMarkers, 3);
  frame_.SetCamerasRunning(true);
  cModuleCorvCalibration& wand = *DocGetWandModule();
  // Holds this page's address, so OnLeavePage has to clear it again.
  wand.openCameraSettings = [this] { frame_.Back(); };
  wand.OnSettingsChanged();
  wand.Resume();  // perhaps with a wand that was corrected meanwhile
  ticks_.start();
}

bool CCalWizCorvCalibDlg::CanLeavePage(bool forward) {
  if (!forward) return true;
  // Whoever has looked at a take meanwhile sees that one's cameras.
  SetAppMode(AppMode::kCapture);
  // Such a camera still has its former calibration or none, and would fit none of the others.
  if (const std::string names = ListUnwandedCameras(); !names.empty()) {
    GetPrompt().Tell("The result leaves out " + names +
                     ", from which no frames came during the wanding. Check the cables and go back "
                     "to the list of cameras. Then press Reset here and wand again.");
    return false;
  }
  // savePending is true only if a recording has begun since the last save, so an old one isn't
  // written again. The recording is ended before it is saved, and a failed save keeps the page
  // open with the flag still set.
  if (!saves_take_ || !savePending) return true;
  EndScratchTake();
  savePending = !SaveWandTake();
  return !savePending;
}

void CCalWizCorvCalibDlg::OnLeavePage(bool forward) {
  // Updates stop before the module is paused, so that no tick reaches it afterwards. Cancelling
  // takes this way too.
  ticks_.stop();
  cModuleCorvCalibration& wand = *DocGetWandModule();
  wand.Pause();
  run_->SetWandSize(run_->GetWandSize());  // for the next run, when the panel has corrected it
  wand.openCameraSettings = {};
  EndScratchTake();
  if (forward) frame_.SetCamerasRunning(false);
  HideWandViews(frame_);
}

void CCalWizCorvCalibDlg::OnCancelPage() { OnLeavePage(true); }

// Without the tick for saving, a request to record ends any recording instead. The flag is set
// only if the recording really began, and it isn't cleared when it ends, because CanLeavePage
// still has to save it.
void CCalWizCorvCalibDlg::RecordWandData(bool on) {
  if (!on || !saves_take_) return EndScratchTake();
  if (SetRecordingState(true, true)) savePending = true;
}

void CCalWizCorvCalibDlg::OnWandingDone() {
  // From here CanLeavePage lets the user go on without saving, until RecordWandData begins another
  // recording.
  savePending = false;
  EraseWandPaths(frame_);
}
