/*
 * Lets the user start a calibration from the recorded take and follow it while it runs. Start
 * picks samples and hands them to a WandCalculation, and a timer then calls OnTick, which shows
 * new output until the calculation has ended, applies the result and tells the run. calculation_
 * is the page's state: while it is set, nothing new can be started, and it is cleared only after
 * its end or when the page is cancelled.
 */
#include "workstation/wizards/calibration/calculation_page.h"

#include <QPlainTextEdit>
#include <QProgressBar>
#include <QPushButton>

#include "workstation/doors/doc.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/prompt.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/theme.h"
#include "workstation/wizards/frame/wizard_main.h"

CCalWizCalculateDlg::CCalWizCalculateDlg(CWizardMainDlg& frame, std::shared_ptr<CalibrationRun> run)
    : CWizardPageDlg(CalPage::kCalculation, frame,
                     {.next_id = CalPage::kLines,
                      .step = "Calculate",
                      .title = "Camera Calibration Calculation",
                      .subtitle = "Press \"Start Calculation\" to find the cameras from the "
                                  "marker's path."}),
      run_(std::move(run)) {
  // Ten looks a second at the calculation.
  ticks_.setInterval(100);
}

void CCalWizCalculateDlg::BuildPage(FormRows& rows) {
  auto* const progress = new QProgressBar;
  progress->setRange(0, 100);
  progress->setValue(0);
  progress->setTextVisible(false);
  AddPicture(kProgress, progress, false);
  auto* const output = new QPlainTextEdit;
  output->setReadOnly(true);
  output->setAccessibleName("Status");
  output->setPlaceholderText("The calculation tells here how far it is, and how good its result.");
  AddPicture(kOutput, output);

  rows.Number(kDataPoints, "Data Points",
              {WandSampleOptions::kFewestSamples, WandSampleOptions::kMostSamples}, &data_points_);
  rows.Note(1337, "So many instants of the take are used. More are slower, and more exact.");
  rows.Number(kMinimumCameras, "Min Cameras", {0, 100}, &minimum_cameras_);
  rows.Note(1341,
            "So many cameras must see the marker at such an instant. Lower it when they look at "
            "different parts of the room.");
  Theme::SetRole(rows.Button(kStart, "Start Calculation", [this] { Start(); }),
                 Theme::Role::kLarge);
  // The button is enabled only while IsBusy, so calculation_ is set here. Cancelling does not
  // clear it: OnTick does so once the calculation has ended.
  rows.Button(kCancel, "Cancel", [this] { calculation_->Cancel(); });
  QObject::connect(&ticks_, &QTimer::timeout, rows.Edited([this] { OnTick(); }));
}

void CCalWizCalculateDlg::OnLoadPage() {
  for (const int id : {kStart, kDataPoints, kMinimumCameras}) {
    // After a cancel these stay disabled, as does Cancel itself, until the calculation has really
    // ended.
    EnableItem(id, calculation_ == nullptr);
  }
  EnableItem(kCancel, IsBusy());
}

QPushButton* CCalWizCalculateDlg::GetNextButton() const {
  return MayGoOn() ? nullptr : Item<QPushButton>(kStart);
}

void CCalWizCalculateDlg::OnEnterPage(bool) {
  // The count begins at -1, so the first visit always sets the minimum: 7 for 8 cameras. Later
  // visits keep the user's number unless the count has changed.
  if (const int count = DocGetCameraCount(); count != camera_count_) {
    camera_count_ = count;
    minimum_cameras_ = std::max(count - 1, 0);
    SetItemRange(kMinimumCameras, 0, count);
  }
}

void CCalWizCalculateDlg::OnCancelPage() {
  // Stopped first, because OnTick uses calculation_ without asking whether it is there. Nothing is
  // applied.
  ticks_.stop();
  calculation_.reset();
}

void CCalWizCalculateDlg::Start() {
  // Must come before the options are made from the members that the number fields are bound to.
  Store();
  Item<QPlainTextEdit>(kOutput)->clear();
  Item<QProgressBar>(kProgress)->setValue(0);
  // Leaves before calculation_ is set, so the page stays ready for another start.
  if (run_->GetTake().body.GetFrameCount() == 0) {
    return TellOfFailure({.reason = "there is no capture in which the cameras saw a marker"});
  }
  const WandSampleOptions options{data_points_, minimum_cameras_, run_->GetTake().match_frame_ids};
  calculation_ = std::make_unique<WandCalculation>(ChooseWandSamples(run_->GetTake().body, options),
                                                   minimum_cameras_);
  ticks_.start();
}

void CCalWizCalculateDlg::OnTick() {
  const bool has_ended = calculation_->HasEnded();  // first, so that no line comes afterwards
  AppendOutput(calculation_->TakeOutput());
  auto* const progress = Item<QProgressBar>(kProgress);
  // Only a sign of life, not a share of the work: it counts to 99 and begins again at 0. Full is
  // kept for the end.
  if (!has_ended) return progress->setValue((progress->value() + 1) % progress->maximum());

  ticks_.stop();
  const bool was_cancelled = calculation_->IsCancelled();
  const bool succeeded = calculation_->Apply();
  // A copy, since the calculation is gone by the time the failure is told.
  const WandFailure failure = calculation_->GetFailure();
  calculation_.reset();
  progress->setValue(was_cancelled ? 0 : progress->maximum());
  // Comes before Load, as MayGoOn asks the run whether it is calibrated. calculation_ is cleared
  // by then for the same reason: OnLoadPage enables Start only without one.
  if (succeeded) run_->TakeIsCalculated();
  Load();
  if (!succeeded && !was_cancelled) TellOfFailure(failure);
}

void CCalWizCalculateDlg::AppendOutput(const std::string& text) {
  if (text.empty()) return;
  auto* const output = Item<QPlainTextEdit>(kOutput);
  // Text is inserted at the cursor, which a click of the reader may have moved. Inserting also
  // adds no line break, so a line may arrive in pieces.
  output->moveCursor(QTextCursor::End);
  output->insertPlainText(ToQt(text));
  output->ensureCursorVisible();
}

void CCalWizCalculateDlg::TellOfFailure(const WandFailure& failure) const {
  const auto count = static_cast<int>(failure.cameras.size());
  std::string cameras;
  for (const uint32_t number : failure.cameras) {
    // Cameras 3 and 5 give "Cameras 3, 5", a single one "Camera 3".
    cameras +=
        (cameras.empty() ? count > 1 ? "Cameras " : "Camera " : ", ") + std::to_string(number);
  }
  // A lone camera keeps its number, even when it is the only one there is.
  if (count > 1 && count == DocGetCameraCount()) cameras = "All cameras";
  std::string text =
      "Calibration has failed.\n\nTry increasing the \"Data Points\" and recalculate or \n"
      "return to the previous screen and capture the points again\n\n" +
      (cameras.empty() ? "Reason" : cameras) + ": " + failure.reason;
  // Each ending continues the sentence of the reason, so a reason comes without a full stop.
  if (failure.needs_new_samples) {
    text += ", so only another capture helps. Fasten what was touched first.";
  } else if (!cameras.empty()) {
    text +=
        ".\n\nSee in the preview whether something else shines there, and that the marker comes "
        "into view. Or go back to the list of cameras and leave out what can't be mended.";
  } else {
    text += ".";
  }
  if (failure.shows_three_markers) {
    text +=
        "\n\nThe cameras mostly see three markers, but this route needs one. A take of the "
        "three-marker wand is calibrated by ./run --calibrate --wand";
  }
  GetPrompt().Tell(text);
}
