/*
 * Takes the operator from wanding through calculating to an applied result, with the questions and
 * warnings on the way. The button handlers act on the module; ShowStatus then reads the engine,
 * derives which buttons may be used and calls Load to pass that on. RefreshStatus does the same
 * repeatedly while the window is visible. A LockedWandEngine is held only for the span of one
 * statement and is gone before a dialog opens, so code after a dialog fetches the engine again and
 * checks it.
 */
#include "workstation/calibration-modules/windows/calibration_dialog.h"

#include <QBoxLayout>
#include <QPushButton>
#include <QScopedValueRollback>
#include <QTreeWidget>

#include "workstation/calibration-modules/modules/module_interface.h"
#include "workstation/calibration-modules/windows/task_dialogs.h"
#include "workstation/calibration-modules/windows/wand_status_view.h"
#include "workstation/ui/controls/property_grid.h"
#include "workstation/ui/form_rows.h"
#include "workstation/ui/icons.h"
#include "workstation/ui/widgets.h"

cCorvCalibrationDialog::cCorvCalibrationDialog(cModuleCorvCalibration& module)
    : Form(cModuleCorvCalibration::kCalibrationDialog, "Calibration"), module_(module) {
  // RefreshStatus reads the elapsed time before it restarts the timer, and a QElapsedTimer that
  // was not started has no defined elapsed time.
  since_status_.start();
}

void cCorvCalibrationDialog::Build(FormRows& rows) {
  auto* const heading = new QHBoxLayout(rows.Add(kWandGroup, {}, new QWidget));
  heading->setContentsMargins({});
  heading->addWidget(MakeLabel("3-Marker Wand Calibration", Theme::Role::kHeading), 1);
  auto* const fold = new CCustomButton("chevron-down", "Show or hide the settings");
  fold->setObjectName(QString::number(kFoldSettings));
  fold->setText("Settings");
  fold->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
  heading->addWidget(fold);
  // isHidden tells whether the grid itself was hidden, whereas isVisible would also be false while
  // a parent is hidden.
  QObject::connect(fold, &QToolButton::clicked,
                   [this] { FoldSettings(!Item(kSettingsGrid)->isHidden()); });
  rows.Buttons({{kBlockVisible, "Block Visible", {}},
                {kStartWanding, "Start Wanding", [this] { StartWanding(); }},
                {kReset, "Reset", [this] { Reset(); }}});
  auto* const grid = rows.Add(kSettingsGrid, {}, new PropertyGrid);
  grid->setAccessibleName("Wand Calibration Settings");
  grid->SetHeightInRows(5);
  grid->SetDivider(0.55);
  QObject::connect(grid, &PropertyGrid::ValueChanged,
                   [this](PropertyItem* row) { RunGuarded([&] { OnSettingChanged(row); }); });

  rows.Heading("Calibration Engine", kEngineGroup);
  rows.Buttons({{kCalculate, "Calculate", [this] { Calculate(); }},
                {kVisualize, "Visualize", [this] { status_is_current_ = false; }},
                {kExtend, "Extend", {}},
                {kApplyResult, "Apply Result", [this] { ApplyResult(); }}});
  rows.Add(kStatusView, {}, new WandStatusView, true);

  auto* const output = rows.Add(kOutputList, {}, new QTreeWidget);
  output->setHeaderLabel("Calibration Engine Output");
  for (const QString line : {"3-Marker Calibration Engine", "Ready"}) {
    output->addTopLevelItem(new QTreeWidgetItem({line}));
  }
}

void cCorvCalibrationDialog::OnInitDialog() {
  Item<QPushButton>(kStartWanding)->setDefault(true);
  for (const int id : {kVisualize, kExtend, kOutputList}) {
    ShowItem(id, false);
    EnableItem(id, false);
  }
  // Build leaves the grid empty. Its rows come from here, and with them the row pointers that the
  // settings code uses.
  ReloadSettingsGrid();
  status_is_current_ = false;
  ShowStatus();
}

void cCorvCalibrationDialog::OnLoad() {
  EnableItem(kStartWanding, may_wand_);
  EnableItem(kCalculate, may_calculate_);
  EnableItem(kApplyResult, may_apply_);
}

// --- The buttons ---

void cCorvCalibrationDialog::StartWanding() {
  Item<PropertyGrid>(kSettingsGrid)->Store();
  // After the answer "custom" the wanding doesn't start, but the type is then set, so the next
  // click gets past this line without asking.
  if (module_.GetSettings().wandType == CWandCalibrationSettings::kAskWand && !ChooseWand()) return;
  module_.StartWanding();
  status_is_current_ = false;
  // ShowStatus only ever raises this flag while there is an engine, so a new wanding has to clear
  // it, or Calculate would be offered on the strength of the former samples.
  wanding_suffices_ = false;
}

bool cCorvCalibrationDialog::ChooseWand() {
  const int answer = CDwenTaskDialog("WandSelection").DoModal();
  CWandCalibrationSettings settings = module_.GetSettings();
  // The answers from kLargeWand to kCustomWand stand in the order of the wand types, so the
  // distance from kLargeWand is the type. Any other answer leaves the type as it was.
  if (answer >= CDwenTaskDialog::kLargeWand && answer <= CDwenTaskDialog::kCustomWand) {
    settings.wandType = answer - CDwenTaskDialog::kLargeWand;
  }
  module_.SetSettings(settings);
  module_.OnSettingsChanged();
  RememberWandLengths();
  GetModuleHost().SetIntSetting("QuellinType", settings.wandType);
  return answer != CDwenTaskDialog::kCustomWand;
}

void cCorvCalibrationDialog::Calculate() {
  Item<PropertyGrid>(kSettingsGrid)->Store();
  module_.Calculate();
  ShowStatus();
}

void cCorvCalibrationDialog::Reset() {
  module_.Reset();
  ShowStatus();
}

void cCorvCalibrationDialog::ApplyResult() {
  const std::optional<CWandDisplayStore> result = module_.StopForResult();
  if (!result) return;
  status_is_current_ = false;
  const auto residual = static_cast<float>(result->wandingQuality.suggestedResidual);
  // A true result asks for a report, and ReportResult then decides about applying. Otherwise the
  // result is applied at once and the engine is told that it is complete.
  if (GetModuleHost().SetReconstructionResidual(residual)) return ReportResult(*result);
  if (!module_.ApplyResult(residual)) return;
  if (const LockedWandEngine engine = module_.GetEngine()) engine->Complete();
  ShowStatus();
}

void cCorvCalibrationDialog::ReportResult(const CWandDisplayStore& result) {
  const WandReport report = DescribeWandResult(result, module_.GetSettings().level);
  CDwenTaskDialog dialog("Report");
  dialog.instruction = report.instruction;
  dialog.content = report.content;
  dialog.footer = report.footer;
  const int answer = dialog.DoModal();

  cModuleInterface& host = GetModuleHost();
  // A cancelled report stops at the first condition, so the module is not asked to apply anything.
  // Without the dialog's tick the residual is passed as 0.
  const bool applies =
      (answer == CDwenTaskDialog::kApply || answer == CDwenTaskDialog::kApplyAndRefine) &&
      module_.ApplyResult(
          dialog.verified ? static_cast<float>(result.wandingQuality.suggestedResidual) : 0);
  if (applies && answer == CDwenTaskDialog::kApply) {
    // Has to come before Reset, which leaves no engine to ask.
    OfferObjectMode();
    host.CalibrationChanged();
    Reset();
    module_.resultNote = report.note;
    host.CalibrationChanged();
    host.CalibrationChanged();
    if (on_report_applied) on_report_applied();
    return;
  }
  if (applies) {
    // Starts from the module's present settings, so that only the quality differs when
    // OnSettingChanged sends them back. The null row stands for no row of the grid, so nothing is
    // rebuilt.
    CopySettings();
    settings_.level = CWandCalibrationSettings::kVeryHigh;
    OnSettingChanged(nullptr);
    host.CalibrationChanged();
  }
  // Reached after a refinement and after a cancel alike: in both cases the solver is started
  // again.
  if (const LockedWandEngine engine = module_.GetEngine()) engine->StartSolver();
}

void cCorvCalibrationDialog::OfferObjectMode() {
  if (const LockedWandEngine engine = module_.GetEngine(); !engine || !engine->NeedsObjectMode()) {
    return;
  }
  if (CDwenTaskDialog("ObjectTrackingMode").DoModal() != CDwenTaskDialog::kSwitchToObjectMode)
    return;
  // The engine may have gone while the question was open.
  if (const LockedWandEngine engine = module_.GetEngine()) {
    engine->SetRevision21VideoType(eVideoMode::kObject);
  }
}

void cCorvCalibrationDialog::FoldSettings(bool folded) {
  ShowItem(kSettingsGrid, !folded);
  // Finds the button by the object name that Build gave it. This needs a window, so callers
  // without a certain one must check HasWindow first.
  GetWindow()
      ->findChild<QToolButton*>(QString::number(kFoldSettings))
      ->setIcon(ThemeIcon(folded ? "chevron-right" : "chevron-down"));
}

// --- The status ---

void cCorvCalibrationDialog::RefreshStatus() {
  constexpr int kIntervalMs = 100;
  if (!HasWindow() || !GetWindow()->isVisible()) {
    // Makes the first refresh after the window is shown again skip the wait.
    status_is_current_ = false;
    return;
  }
  LeadToLength();
  // With an engine the status is due every 100 ms. Without one it is due only if the last status
  // shown was an engine's, so that its disappearance is shown once.
  const bool is_due = module_.GetEngine() ? since_status_.elapsed() >= kIntervalMs : shows_engine_;
  if (status_is_current_ && !is_due) return;
  // Both are set before a warning can open, since this method may be called again while the dialog
  // is up.
  status_is_current_ = true;
  since_status_.restart();
  // One refresh shows at most one warning, and the status waits for a later refresh if there was
  // one.
  if (!WarnOfCameraMode() && !WarnOfExtraMarkers()) ShowStatus();
}

bool cCorvCalibrationDialog::WarnOfCameraMode() {
  const char* warning = nullptr;
  if (const auto engine = module_.GetEngine();
      engine && engine->refused && !engine->modeCheckDone) {
    // Noted before the dialog opens, or a nested refresh would open the same warning again.
    engine->modeCheckDone = true;
    warning = engine->requestedVideoMode == eVideoMode::kObject ? "ObjectMode" : "PrecisionMode";
  }
  if (warning == nullptr) return false;
  // Read by WarnOfExtraMarkers in a nested refresh, which then opens no second dialog on top. The
  // rollback clears it even if the dialog throws.
  const QScopedValueRollback open(mode_warning_is_open_, true);
  CDwenTaskDialog(warning).DoModal();
  if (const LockedWandEngine engine = module_.GetEngine()) {
    engine->SetRevision21VideoType(eVideoMode::kPrecision);
  }
  return true;
}

bool cCorvCalibrationDialog::WarnOfExtraMarkers() {
  if (!module_.warnOfExtraMarkers) return false;
  // Takes the engine's notice away while reading it, so that one notice leads to one question.
  if (const LockedWandEngine engine = module_.GetEngine();
      !engine || !std::exchange(engine->manyObjectsAtStart, false)) {
    return false;
  }
  if (mode_warning_is_open_) return false;
  const int answer = CDwenTaskDialog("ExtraMarkers").DoModal();
  if (answer == CDwenTaskDialog::kContinue) {
    module_.resultNote.clear();
    return true;
  }
  // Every answer except Continue ends the wanding, a cancel included. The two answers below then
  // lead on from there.
  Reset();
  if (answer == CDwenTaskDialog::kBlockMarkers) BlockMarkers();
  if (answer == CDwenTaskDialog::kCameraSettings) {
    const auto open = module_.openCameraSettings;  // which may unset it
    if (open) open();
  }
  return true;
}

void cCorvCalibrationDialog::BlockMarkers() {
  if (CDwenTaskDialog("HideWand").DoModal() != CDwenTaskDialog::kBlockMarkers) return;
  GetModuleHost().BlockVisiblePoints();
  // The wanding was reset before the markers were blocked, so it begins anew.
  StartWanding();
}

void cCorvCalibrationDialog::ShowStatus() {
  WandStatus status;
  bool is_solving = false;
  may_apply_ = module_.HasResult();
  if (const LockedWandEngine engine = module_.GetEngine()) {
    status = DescribeWandStatus(*engine);
    // Once there are enough samples, Calculate stays on offer even if a later status says
    // otherwise, until a new wanding starts or the engine is gone.
    wanding_suffices_ |= status.wanding_suffices;
    const WandState state = engine->GetState();
    // These comparisons rely on the order in which WandState declares its values. An error also
    // ranks above kWandingComplete, hence its explicit exclusion from solving.
    may_wand_ = state <= WandState::kWandingComplete;
    may_calculate_ = wanding_suffices_ && state <= WandState::kGlobalFinal;
    is_solving = state > WandState::kWandingComplete && state != WandState::kError;
    shows_engine_ = true;
  } else {
    may_wand_ = true;
    wanding_suffices_ = may_calculate_ = shows_engine_ = false;
  }
  if (auto* const view = Item<WandStatusView>(kStatusView)) view->Show(std::move(status));
  // The table of all cameras' results needs the room more than the settings do.
  if (std::exchange(is_solving_, is_solving) != is_solving && HasWindow()) FoldSettings(is_solving);
  Load();
}
