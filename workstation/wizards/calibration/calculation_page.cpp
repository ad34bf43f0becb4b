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

CCalWizCalculateDlg::CCalWizCalculateDlg(CWizardMainDlg& frame, std::shared_ptr<WandTake> take)
    : CWizardPageDlg(CalPage::kCalculation, frame,
                     {.next_id = CalPage::kLines,
                      .step = "Calculate",
                      .title = "Camera Calibration Calculation",
                      .subtitle = "Press \"Start Calculation\" to find the cameras from the "
                                  "marker's path."}),
      take_(std::move(take)) {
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
              {WandSampleOptions::kFewestSamples, WandSampleOptions::kMostSamples},
              &CalibrationChoices.dataPoints);
  rows.Note(1337, "So many instants of the take are used. More are slower, and more exact.");
  rows.Number(kMinimumCameras, "Min Cameras", {0, 100}, &minimum_cameras_);
  rows.Note(1341,
            "So many cameras must see the marker at such an instant. Lower it when they look at "
            "different parts of the room.");
  Theme::SetRole(rows.Button(kStart, "Start Calculation", [this] { Start(); }),
                 Theme::Role::kLarge);
  rows.Button(kCancel, "Cancel", [this] { calculation_->Cancel(); });
  QObject::connect(&ticks_, &QTimer::timeout, rows.Edited([this] { OnTick(); }));
}

void CCalWizCalculateDlg::OnLoad() {
  const bool is_at_work = calculation_ != nullptr && !calculation_->IsCancelled();
  for (const int id : {kStart, kDataPoints, kMinimumCameras}) {
    EnableItem(id, calculation_ == nullptr);
  }
  EnableItem(kCancel, is_at_work);
  if (frame_.GetCurrentPage() != this) return;
  frame_.EnableNavigation(!is_at_work);
  frame_.EnableControl(CWizardMainDlg::kNext, may_go_on_);
}

void CCalWizCalculateDlg::OnEnterPage(bool forward) {
  if (forward && std::exchange(CalibrationChoices.newWandData, false)) may_go_on_ = false;
  if (const int count = DocGetCameraCount(); count != camera_count_) {
    camera_count_ = count;
    minimum_cameras_ = std::max(count - 1, 0);
    SetItemRange(kMinimumCameras, 0, count);
  }
}

void CCalWizCalculateDlg::OnCancelPage() {
  ticks_.stop();
  calculation_.reset();
}

void CCalWizCalculateDlg::Start() {
  Store();
  may_go_on_ = false;
  Item<QPlainTextEdit>(kOutput)->clear();
  Item<QProgressBar>(kProgress)->setValue(0);
  if (take_->body.GetFrameCount() == 0) {
    AppendOutput("There is no capture in which the cameras saw a marker.\n");
    return TellOfFailure();
  }
  const WandSampleOptions options{CalibrationChoices.dataPoints, minimum_cameras_,
                                  take_->match_frame_ids};
  calculation_ =
      std::make_unique<WandCalculation>(ChooseWandSamples(take_->body, options), minimum_cameras_);
  ticks_.start();
}

void CCalWizCalculateDlg::OnTick() {
  const bool has_ended = calculation_->HasEnded();  // first, so that no line comes afterwards
  AppendOutput(calculation_->TakeOutput());
  auto* const progress = Item<QProgressBar>(kProgress);
  if (!has_ended) return progress->setValue((progress->value() + 1) % progress->maximum());

  ticks_.stop();
  const bool was_cancelled = calculation_->IsCancelled();
  may_go_on_ = calculation_->Apply();
  calculation_.reset();
  progress->setValue(was_cancelled ? 0 : progress->maximum());
  CalibrationChoices.newResults |= may_go_on_;
  Load();
  if (!may_go_on_ && !was_cancelled) TellOfFailure();
}

void CCalWizCalculateDlg::AppendOutput(const std::string& text) {
  if (text.empty()) return;
  auto* const output = Item<QPlainTextEdit>(kOutput);
  output->moveCursor(QTextCursor::End);
  output->insertPlainText(ToQt(text));
  output->ensureCursorVisible();
}

void CCalWizCalculateDlg::TellOfFailure() const {
  std::string text =
      "Calibration has failed.\n\nTry increasing the \"Data Points\" and recalculate or \n"
      "return to the previous screen and capture the points again";
  if (MostlyShowsThreeMarkers(take_->body)) {
    text +=
        "\n\nThe cameras mostly see three markers, but this route needs one. A take of the "
        "three-marker wand is calibrated by ./run --calibrate --wand";
  }
  GetPrompt().Tell(text);
}
