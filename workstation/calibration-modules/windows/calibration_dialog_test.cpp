/*
 * Drives the calibration window as an operator would, by clicks and grid entries, on a simulated
 * camera rig. Module dialogs are answered from a scripted list, and module_.Update() has to run
 * before the panel shows news from the engine. GroundPlaneHost takes the place of the application
 * and writes down what it is asked to do. Solver results take time to arrive, so tests wait for
 * them with UpdateUntil instead of counting updates.
 */
#include "workstation/calibration-modules/windows/calibration_dialog.h"

#include <gmock/gmock.h>

#include <QAbstractScrollArea>
#include <QLineEdit>
#include <QPushButton>
#include <QTabWidget>
#include <cstring>

#include "workstation/base/text.h"
#include "workstation/calibration-modules/modules/module_interface.h"
#include "workstation/calibration-modules/testing/rig_document.h"
#include "workstation/calibration-modules/windows/ground_plane_dialog.h"
#include "workstation/calibration-modules/windows/module_windows.h"
#include "workstation/calibration-modules/windows/task_dialogs.h"
#include "workstation/calibration-modules/windows/wand_status_view.h"
#include "workstation/ui/testing/grid_user.h"
#include "workstation/ui/testing/scripted_prompt.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Notes what the ground plane asks of it.
class GroundPlaneHost : public cModuleInterface {
 public:
  GroundPlaneHost() { SetModuleHost(this); }
  // Unregisters itself, so that no pointer to a destroyed host stays behind.
  ~GroundPlaneHost() override { SetModuleHost(nullptr); }

  bool SetReconstructionResidual(float residual) override {
    // The base class is called first in any case; wants_report can only add a report, not suppress
    // one.
    return cModuleInterface::SetReconstructionResidual(residual) || wants_report;
  }
  void TranslateCaptureVolume(double x, double y, double z, int) override {
    // Thrown before the call is noted, so a failed move leaves no trace in `calls`.
    if (fails) throw std::runtime_error("no markers");
    // Adding 0.0 turns a negative zero into a plain one. An undone move would otherwise print "-0"
    // for the axes that didn't move.
    calls.push_back(Format("move %g %g %g", x + 0.0, y + 0.0, z + 0.0));
  }
  void NoteGroundPlane(const char* note) override { calls.push_back(note); }

  void BlockVisiblePoints() override { calls.push_back("block"); }

  bool wants_report = false;
  bool fails = false;
  std::vector<std::string> calls;
};

class WandPanel : public RigDocumentTest {
 protected:
  using Panel = cCorvCalibrationDialog;
  using Ground = cCorvGroundPlaneDialog;
  using Settings = CWandCalibrationSettings;

  WandPanel() {
    PlugInModuleWindows();
    tabs_.reset(static_cast<QTabWidget*>(module_.CreateModuleWindow(nullptr)));
    tabs_->show();
  }

  template <typename Control>
  Control* Find(int id) {
    // Each control has its number as its object name, so one search covers the pages of all tabs.
    return tabs_->findChild<Control*>(QString::number(id));
  }
  void Click(int id) { Find<QPushButton>(id)->click(); }
  GridUser Grid(int id = Panel::kSettingsGrid) { return GridUser(Find<PropertyGrid>(id)); }
  const WandStatus& Status() {
    return static_cast<WandStatusView*>(Find<QWidget>(Panel::kStatusView))->GetStatus();
  }
  // Of "Start Wanding", "Calculate" and "Apply Result".
  std::string Enabled() {
    // Gives the first letters of the enabled buttons in a fixed order: "CA" means that Calculate
    // and Apply Result can be used and Start Wanding can't.
    std::string letters;
    for (const int id : {Panel::kStartWanding, Panel::kCalculate, Panel::kApplyResult}) {
      if (const auto* const button = Find<QPushButton>(id); button->isEnabled()) {
        letters += button->text().toStdString().front();
      }
    }
    return letters;
  }
  bool UpdateUntil(const std::function<bool()>& condition) {
    return WorkUntil([&] {
      // The status shown is only as new as the last update, so each look at the condition needs
      // one.
      module_.Update();
      return condition();
    });
  }

  void WandAndCalculate() {
    const auto clock = std::make_shared<TestWandClock>(kCameras);
    // A failed ASSERT in here ends only this helper. Tests therefore call it within
    // ASSERT_NO_FATAL_FAILURE, or they would go on without a result.
    module_.StartWanding(clock);
    Deliver(250);
    clock->skipped = 2;
    Deliver(1);
    // Calculate is enabled only once the wanding suffices, and a click on a disabled button would
    // do nothing.
    ASSERT_TRUE(UpdateUntil([&] { return Enabled() == "SC"; }));
    Click(Panel::kCalculate);
    ASSERT_TRUE(UpdateUntil([&] { return Status().ready_to_apply; }));
  }

  ScriptedPrompt prompt_;
  GroundPlaneHost host_;
  // Declared last and so destroyed first, while the host and the prompt that the windows use still
  // exist.
  std::unique_ptr<QTabWidget> tabs_;
};

TEST_F(WandPanel, ShowsTheWandingAndPausesIt) {
  EXPECT_EQ(Status().title, "Calibration Engine: Ready");
  EXPECT_EQ(Enabled(), "S");
  Click(Panel::kStartWanding);
  module_.Update();
  EXPECT_EQ(Status().summary, "Begin Wanding");
  ASSERT_TRUE(UpdateUntil([&] {
    // Delivers more only while samples or the table are lacking; after that, the loop just waits
    // for the counts to be shown. The check of the row count comes first because rows[2] needs
    // three rows.
    if (module_.SampleCount(WandRig::kFirstSerial) < 30 || Status().rows.empty()) Deliver(1);
    return Status().rows.size() == kCameras && Status().rows[2][1].text != "0";
  }));
  EXPECT_EQ(Enabled(), "S");
  EXPECT_FALSE(Status().on_standby);
  // A second click on the same button during the wanding puts it on standby.
  Click(Panel::kStartWanding);
  module_.Update();
  EXPECT_TRUE(Status().on_standby);

  // No engine is left to make a refresh due. The panel must still notice that the status it shows
  // is an engine's.
  module_.DiscardEngine();
  module_.Update();
  EXPECT_EQ(Status().title, "Calibration Engine: Ready");
}

TEST_F(WandPanel, LeadsToACalibratedDocumentInEitherMode) {
  for (const char* const mode : {"Apply Button", "Continuous"}) {
    SCOPED_TRACE(mode);
    // The first pass leaves document and cameras calibrated, so each pass starts by undoing that.
    // Otherwise the second one would prove nothing.
    DocSetCalibrationLoaded(false);
    for (const auto& camera : cameras_.GetAll()) camera->Reset();
    Grid().Choose("Apply Result", mode);
    ASSERT_NO_FATAL_FAILURE(WandAndCalculate());
    EXPECT_EQ(Enabled(), "CA");
    EXPECT_EQ(Status().rows.size(), kCameras + 2U);
    const auto* const table = Find<QWidget>(Panel::kStatusView)->findChild<QAbstractScrollArea*>();
    EXPECT_THAT(table->toolTip().toStdString(),
                testing::HasSubstr("\"Wand\" and focal lengths in millimetres"));
    Click(Panel::kApplyResult);
    module_.Update();
    EXPECT_EQ(Status().title, "Calibration Complete");
    Click(Panel::kReset);
    EXPECT_EQ(Enabled(), "S");
    EXPECT_TRUE(DocIsCalibrated());
    EXPECT_TRUE(cameras_.GetAt(1)->calibrated);
  }
  // The host didn't ask for a report, so both modes get by without a dialog.
  EXPECT_THAT(prompt_.asked, IsEmpty());
}

TEST_F(WandPanel, FoldsTheSettingsForTheResultUntilTheyAreWanted) {
  const auto* const settings = Find<QWidget>(Panel::kSettingsGrid);
  auto* const fold = Find<QAbstractButton>(Panel::kFoldSettings);
  EXPECT_TRUE(settings->isVisible());
  ASSERT_NO_FATAL_FAILURE(WandAndCalculate());
  EXPECT_FALSE(settings->isVisible());
  fold->click();
  // Solving still goes on during this update, which must not fold the grid again against the
  // operator's wish.
  module_.Update();
  EXPECT_TRUE(settings->isVisible());
  fold->click();
  EXPECT_FALSE(settings->isVisible());
  Click(Panel::kReset);
  EXPECT_TRUE(settings->isVisible());
}

TEST_F(WandPanel, ResetInPlaceOfApplyingLeavesTheFormerCalibration) {
  ASSERT_NO_FATAL_FAILURE(WandAndCalculate());
  Click(Panel::kApplyResult);
  Click(Panel::kReset);
  const CCameraBase& camera = *cameras_.GetAt(1);
  const auto pose = camera.pose;
  // Compares the bytes, so the pose must come back exactly. `camera` is a reference and shows each
  // change, while `pose` keeps the applied state.
  const auto has_pose = [&] { return std::memcmp(&camera.pose, &pose, sizeof pose) == 0; };

  ASSERT_NO_FATAL_FAILURE(WandAndCalculate());
  // Waits until the second run has changed the camera before anything is applied; only then does
  // the reset have something to restore.
  ASSERT_TRUE(UpdateUntil([&] { return !has_pose(); }));
  Click(Panel::kReset);
  EXPECT_TRUE(has_pose());
  EXPECT_TRUE(DocIsCalibrated());
}

TEST_F(WandPanel, OnlyACustomWandHasItsOwnLengths) {
  const GridUser grid = Grid();
  // The row is read-only for a standard wand, so no editor opens.
  EXPECT_EQ(grid.Open<QLineEdit>("Wand Length (mm)"), nullptr);
  grid.Choose("Quellin", "Custom");
  // Choosing the type only notes that the length rows are wanted in sight; the update scrolls to
  // them.
  module_.Update();
  for (const char* const name : {"Wand Length (mm)", "Center Distance (mm)"}) {
    const PropertyItem& row = grid.Row(name);
    EXPECT_TRUE(
        row.treeWidget()->viewport()->rect().contains(row.treeWidget()->visualItemRect(&row)))
        << name;
  }
  grid.Enter("Wand Length (mm)", "612.5");
  grid.Enter("Sample Spacing", "3");
  const Settings settings = module_.GetSettings();
  EXPECT_EQ(std::tuple(settings.wandLength, settings.sampleSpacing), std::tuple(0.6125, 3));
  // Any edit asks for a restart. The refresh comes from Sample Spacing, which was the last row
  // edited.
  EXPECT_TRUE(settings.restartRequest && settings.refreshRequest);
  grid.Choose("Quellin", "Large (500mm)");
  // Both lengths now come from the wand type, in place of the 612.5 entered before.
  EXPECT_EQ(grid.Text("Wand Length (mm)"), "500");
  EXPECT_EQ(grid.Text("Center Distance (mm)"), "175");
}

TEST_F(WandPanel, AsksForAWandThatIsNotYetChosen) {
  for (const int answer : {CDwenTaskDialog::kCustomWand, CDwenTaskDialog::kSmallWand}) {
    // The answer of the first pass sets a type, so the question has to be made open again for the
    // second.
    module_.SetSettings({.wandType = Settings::kAskWand});
    prompt_.task_buttons = {answer};
    Click(Panel::kStartWanding);
    // A custom wand needs its lengths first, so the wanding waits; a small one starts at once.
    EXPECT_EQ(module_.IsWanding(), answer == CDwenTaskDialog::kSmallWand);
  }
  EXPECT_EQ(Grid().Text("Wand Length (mm)"), "250");
}

TEST_F(WandPanel, WarnsOnceOfTheCameraModeAndOfExtraMarkers) {
  live_.devices[1]->SetRevision(21);
  // Five markers in a line in place of the wand's three bring up the warning of extra markers.
  live_.rig.marker_shares = {0, 0.35, 0.6, 0.8, 1};
  Click(Panel::kStartWanding);
  Deliver(1);
  live_.devices[1]->SetVideoType(eVideoMode::kSegment);
  Deliver(1);
  module_.Update();
  // Closing the warning has switched the camera back to precision mode.
  EXPECT_EQ(live_.devices[1]->VideoType(), eVideoMode::kPrecision);
  prompt_.task_buttons = {CDwenTaskDialog::kContinue};
  Deliver(2);
  ASSERT_TRUE(UpdateUntil([&] { return Status().title == "Wanding"; }));
  EXPECT_THAT(prompt_.asked,
              ElementsAre("Non-Precision Mode Camera(s)", "Extraneous visible markers in view"));
  EXPECT_TRUE(module_.IsWanding());

  // A new wanding has a new engine, so the warning of extra markers comes again.
  Click(Panel::kReset);
  Click(Panel::kStartWanding);
  Deliver(1);
  module_.Update();  // and Cancel
  EXPECT_FALSE(module_.GetEngine());
}

TEST_F(WandPanel, LeadsOnFromTheWarningOfExtraMarkers) {
  live_.rig.marker_shares = {0, 0.35, 0.6, 0.8, 1};
  module_.openCameraSettings = [this] { host_.calls.push_back("settings"); };
  using Answers = std::deque<int>;
  // The first answer is for the warning of extra markers, the second for the request to hide the
  // wand before blocking.
  const Answers kBlock = {CDwenTaskDialog::kBlockMarkers, CDwenTaskDialog::kBlockMarkers};
  const Answers kBlockNothing = {CDwenTaskDialog::kBlockMarkers, CDwenTaskDialog::kCancel};
  for (const auto& [answers, call, wands] :
       {std::tuple(kBlock, "block", true), std::tuple(kBlockNothing, "", false),
        std::tuple(Answers{CDwenTaskDialog::kCameraSettings}, "settings", false)}) {
    SCOPED_TRACE(call);
    // The empty entry lets back() be read when the host was asked for nothing.
    host_.calls = {""};
    prompt_.task_buttons = answers;
    Click(Panel::kStartWanding);
    Deliver(1);
    module_.Update();
    EXPECT_THAT(host_.calls.back(), call);
    // All these answers end the first wanding; only completed blocking starts another.
    EXPECT_EQ(module_.IsWanding(), wands);
    Click(Panel::kReset);
  }
}

TEST_F(WandPanel, ShowsWhatIsWrongWithAWanding) {
  // A single marker can't make up a wand.
  live_.rig.marker_shares = {0.5};
  Click(Panel::kStartWanding);
  Deliver(3);
  module_.Update();
  EXPECT_EQ(Status().summary, "Expecting 3-Marker Wand");
  live_.devices[0]->is_bar = true;
  Deliver(1);
  ASSERT_TRUE(UpdateUntil([&] { return Status().title == "Calibration Error"; }));
  EXPECT_THAT(Status().summary, testing::StartsWith("TBar devices are pre-calibrated."));
  // In the error state not even a new wanding is on offer, until Resume brings the engine back.
  EXPECT_EQ(Enabled(), "");
  module_.Resume();
  EXPECT_TRUE(UpdateUntil([&] { return Enabled() == "S"; }));
}

TEST_F(WandPanel, AReportLeadsOnToTheGroundPlane) {
  host_.wants_report = true;
  ASSERT_NO_FATAL_FAILURE(WandAndCalculate());
  Click(Panel::kApplyResult);  // and Cancel
  EXPECT_FALSE(DocIsCalibrated());
  // Used up in turn, one for each click on Apply Result below. Refining applies the result but
  // keeps the engine at work, so there is a second result to apply.
  prompt_.task_buttons = {CDwenTaskDialog::kApplyAndRefine, CDwenTaskDialog::kApply};
  Click(Panel::kApplyResult);
  EXPECT_TRUE(DocIsCalibrated());
  EXPECT_EQ(Grid().Text("Quality"), "Very High (slower)");
  Click(Panel::kApplyResult);
  EXPECT_FALSE(module_.GetEngine());
  EXPECT_EQ(tabs_->currentIndex(), 1);

  Click(Ground::kSetGroundPlane);
  // A text without a number counts as an offset of 0, as the last move shows.
  TypeInto(Find<QLineEdit>(Ground::kVerticalOffset), "mm");
  Click(Ground::kSetGroundPlane);
  EXPECT_THAT(host_.calls,
              ElementsAre("move 0 0.055 0", testing::HasSubstr("(MeanErr 0."), "move 0 0 0"));
}

TEST_F(WandPanel, TheVolumeMovesOnlyWhileNoSolverRuns) {
  Grid(Ground::kTranslationGrid).Enter("X", "100");
  for (const int id : {Ground::kApplyTranslation, Ground::kUndo}) Click(id);
  // The 100 mm entered reach the host as 0.1 m, and undoing sends the same move with the opposite
  // sign.
  EXPECT_THAT(host_.calls, ElementsAre("move 0.1 0 0", "move -0.1 0 0"));

  module_.StartWanding();
  Deliver(100);
  module_.Calculate();
  // Refused while the solver runs: the user gets a message and the host no call, so the count
  // below stays at 2.
  Click(Ground::kApplyTranslation);
  host_.fails = true;
  Click(Ground::kSetGroundPlane);
  EXPECT_THAT(prompt_.asked,
              ElementsAre("Unable To Translate Capture Volume", "Unable To Set Ground Plane"));
  EXPECT_EQ(host_.calls.size(), 2U);
  EXPECT_TRUE(module_.GetEngine()->IsSolverRunning());
}

TEST_F(WandPanel, GetsANewWindowWhenItsParentHasTakenTheOldOneAlong) {
  EXPECT_EQ(module_.GetDialogForPage(9001, nullptr), tabs_->widget(0));
  // Destroys the panel along with the tabs. The two calls after it must cope with a module that
  // has no window.
  tabs_.reset();
  module_.OnSettingsChanged();
  module_.Update();
  QWidget page;
  const QWidget* const panel = module_.GetDialogForPage(9001, &page);
  // The new panel has to come with its rows already filled, not just with an empty grid.
  EXPECT_EQ(GridUser(panel->findChild<PropertyGrid*>()).Text("Sampling Speed %"), "100");
}

}  // namespace
