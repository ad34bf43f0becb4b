/*
 * Drives the whole calibration wizard as a user would, by pressing its buttons, while simulated
 * devices deliver what a rig of virtual cameras would see. Because the rig knows where its cameras
 * really are, a result can be measured against the truth after the floor has been set. The
 * fixture's helpers build on each other: StartWith opens the wizard at the data source, GoTo and
 * GoBackTo walk its pages, Wave and Show feed frames, and Solve or Calculate wait for a result.
 * The rig, the frame number and the covered camera, reflections and masks are shared state that
 * Deliver reads for each frame.
 */
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QSpinBox>
#include <QTreeWidget>
#include <filesystem>
#include <fstream>
#include <thread>

#include "camera-library/core/math/distortion_model.h"
#include "workstation/base/settings.h"
#include "workstation/base/testing/slow_disk_for_tests.h"
#include "workstation/calibration-modules/testing/wand_rig.h"
#include "workstation/calibration-modules/wand/wand_module.h"
#include "workstation/calibration-modules/windows/calibration_dialog.h"
#include "workstation/calibration-modules/windows/task_dialogs.h"
#include "workstation/cameras/camera_controls.h"
#include "workstation/cameras/camera_preview.h"
#include "workstation/cameras/capture_control.h"
#include "workstation/cameras/recording.h"
#include "workstation/cameras/windows/select_camera_dialog.h"
#include "workstation/data/takes/recording_file.h"
#include "workstation/reconstruction/reconstruct_3d.h"
#include "workstation/ui/qt_text.h"
#include "workstation/ui/testing/grid_user.h"
#include "workstation/view3d/pane/window.h"
#include "workstation/view3d/selection/select_list.h"
#include "workstation/view3d/views/view.h"
#include "workstation/wizards/calibration/calculation_page.h"
#include "workstation/wizards/calibration/end_pages.h"
#include "workstation/wizards/calibration/ground_plane_page.h"
#include "workstation/wizards/calibration/review_lines.h"
#include "workstation/wizards/calibration/start_pages.h"
#include "workstation/wizards/calibration/wand_pages.h"
#include "workstation/wizards/testing/wizard_fixture.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using SourcePage = CCalWizDataSourceDlg;
using CapturePage = CCalWizWandCaptureDlg;
using CalculationPage = CCalWizCalculateDlg;
using FloorPage = CCalWizTrackDlg;
using WandDialog = cCorvCalibrationDialog;
using RigPoints = std::vector<RigPoint>;

// An L lying on the true floor, in metres: the corner at the origin, the long arm 0.4 along z and
// the short one 0.2 along x. The marker centres are 0.053 above the floor. Once the floor is set
// by it, the cameras' positions can be compared directly with the rig's.
const RigPoints kTrueL = {{0, 0.053, 0}, {0, 0.053, 0.4}, {0.2, 0.053, 0}};

CVector3 ToVector(const RigPoint& p) {
  return {static_cast<float>(p.x), static_cast<float>(p.y), static_cast<float>(p.z)};
}

// Connected cameras whose truth is known.
class CalibrationWizardTest : public WizardTest {
 protected:
  static constexpr int kCameras = 4;

  // The stored wand size outlives a wizard, so it is put back to 0, "none chosen", before each
  // test. The devices get consecutive serials and the IDs 1 to 4, which is why messages name
  // camera index 1 "Camera 2".
  CalibrationWizardTest() {
    GetSettings().SetInt("WandSize", 0);
    for (int i = 0; i < kCameras; ++i) {
      devices_.push_back(std::make_unique<MarkerDevice>(WandRig::kFirstSerial + i));
      devices_.back()->GetCamera().SetCameraID(i + 1);
    }
  }

  // In use, with their true places and a lens without distortion, which the rig gets too.
  void CalibrateTruly() {
    for (int i = 0; i < kCameras; ++i) {
      RigCamera& truth = rig_.cameras[i];
      // Cleared in the rig itself and not just in the copy, as otherwise the simulated images
      // would be distorted in a way that the calibration given to the document doesn't describe.
      truth.k1 = truth.k2 = truth.k3 = 0;
      std::array<float, 9> axes;
      int column = 0;
      // Each axis fills one column of a 3x3 matrix that is stored row by row: the negated right
      // vector goes to elements 0, 3 and 6, up to 1, 4 and 7, the negated forward vector to 2, 5
      // and 8. Negating two of the three keeps the handedness.
      for (const RigPoint& axis : {truth.right * -1, truth.up, truth.forward * -1}) {
        axes[column] = axis.x, axes[3 + column] = axis.y, axes[6 + column] = axis.z;
        ++column;
      }
      Core::DistortionModel lens;
      lens.fx = truth.fx, lens.fy = truth.fy, lens.cx = truth.cx, lens.cy = truth.cy;
      DocActivateCamera(WandRig::kFirstSerial + i);
      DocGetCamera(i)->SetCalibrationFromParts(RigCamera::kPixels, RigCamera::kPixels, lens,
                                               ToVector(truth.position), axes);
    }
    // Comes after the loop, when all four cameras are active and have their new calibration.
    DocRebuildActiveCameras();
  }

  // As the devices do, which leave out what lies in their masks.
  void Deliver(RigPoints markers) {
    // The devices share one number per frame, so that their images belong together. It also rises
    // when a frame is sent again, so a repeated frame is a new one to the document.
    ++frame_id_;
    markers.insert(markers.end(), reflections_.begin(), reflections_.end());
    for (int i = 0; i < kCameras; ++i) {
      std::vector<MarkerDevice::Point> points;
      // A covered camera still delivers its frame, but an empty one. Leaving the frame out would
      // look like a lost device and not like a lens with something before it.
      for (const RigPoint& marker : i != covered_camera_ ? markers : RigPoints()) {
        const auto seen = rig_.cameras[i].See(marker);
        if (!seen) continue;
        // Both coordinates get their noise before the masks are looked at, so a marker near a
        // mask's edge can be hidden in one frame and seen in the next. The edges themselves belong
        // to the mask.
        const MarkerDevice::Point point{rig_.Blur((*seen)[0]), rig_.Blur((*seen)[1])};
        const auto hides = [&](const BlockingRectangle& mask) {
          return point.x >= mask.left && point.x <= mask.right && point.y >= mask.top &&
                 point.y <= mask.bottom;
        };
        if (std::ranges::none_of(masks_[i], hides)) points.push_back(point);
      }
      devices_[i]->Deliver(frame_id_, points);
    }
  }
  // Returns when the document has the frame, which is sent again when it got lost.
  void Show(const RigPoints& markers) {
    // A frame counts as received once the document's current one differs from that seen before
    // sending. Each of the 20 attempts has 500 ms, so a test gives up after about 10 seconds. FAIL
    // leaves just this method, which is why callers that loop look at HasFatalFailure.
    const auto before = DocGet2DCurrentFrame();
    for (int attempt = 0; attempt < 20; ++attempt) {
      Deliver(markers);
      for (const QDeadlineTimer patience(500); !patience.hasExpired(); QThread::usleep(100)) {
        if (const auto now = DocGet2DCurrentFrame(); now != nullptr && now != before) return;
      }
    }
    FAIL() << "the document doesn't get the frame";
  }
  void Wave(int frames) {
    // The place on the path comes from the running frame number and not from the loop, so a second
    // wave continues where the first ended. After 300 frames, for example, the next one is at 0.11
    // * 300 = 33.
    for (int i = 0; i < frames && !HasFatalFailure(); ++i) Show(rig_.WandAt(0.11 * frame_id_));
  }
  bool ShowUntil(const RigPoints& markers, const std::function<bool()>& condition) {
    // A fatal failure in Show ends the waiting too and yields true. The test has failed by then,
    // and waiting on would just repeat the same timeout.
    return WorkUntil([&] { return Show(markers), HasFatalFailure() || condition(); });
  }

  // Next leads from the welcome page to the data source, where the choices are pressed in the
  // given order. The wizard is left on that page. With an empty list the defaults hold, which are
  // live data and the three-marker wand.
  void StartWith(std::initializer_list<int> choices) {
    ASSERT_TRUE(Run(Command::kCalibrationWizard));
    Press(kNext);
    for (const int id : choices) Press(id);
  }
  void GoTo(int page) {
    // Ten presses are enough for the longest route, which has ten pages and so nine steps. If a
    // page refuses to go on, the presses run out and the assertion prints what the wizard has told
    // the user.
    for (int i = 0; i < 10 && PageId() != page; ++i) Press(kNext);
    ASSERT_EQ(PageId(), page) << testing::PrintToString(prompt_.told);
  }
  void StartCapture() {
    // The shares are the markers' places along the wand, so 0.5 leaves a single marker in its
    // middle. This stays so for the rest of the test, and whoever waves three markers afterwards
    // has to put {0, 0.35, 1} back.
    rig_.marker_shares = {0.5};
    StartWith({SourcePage::kOneMarkerWand});
    GoTo(CalPage::kWandCapture);
    // Without a delay the press below starts the capture at once. Otherwise a countdown would run
    // first, and the frames waved during it would be lost.
    EnterInto(Find(CapturePage::kStartDelay), "0");
    Press(CapturePage::kStartCapture);
  }
  void CaptureOneMarker() {
    StartCapture();
    Wave(400);
    // The same button ends the capture.
    Press(CapturePage::kStartCapture);
  }
  void Calculate() {
    Press(CalculationPage::kStart);
    // Start can be pressed again after success, failure and cancelling alike, so a caller still
    // has to look at the cameras or at what was told to know how it went.
    ASSERT_TRUE(WorkUntil([&] { return CanPress(CalculationPage::kStart); }));
  }
  void Untick(int camera) {
    Find<QTreeWidget>(SourcePage::kCameraList)
        ->topLevelItem(camera)
        ->setCheckState(0, Qt::Unchecked);
  }
  void ChooseWandSize(const QString& text) {
    auto* const sizes = Find<QComboBox>(SourcePage::kWandSize);
    ASSERT_GE(sizes->findText(text), 0);
    sizes->setCurrentIndex(sizes->findText(text));
    // Qt emits activated for a choice by the user, but not for setCurrentIndex. Without this line
    // the box would show the new size while a page that listens to activated hadn't heard of it.
    Q_EMIT sizes->activated(sizes->currentIndex());
  }
  void GoBackTo(int page) {
    for (int i = 0; i < 10 && PageId() != page; ++i) Press(kBack);
    ASSERT_EQ(PageId(), page);
  }
  void WaveThreeMarkers(int cameras = kCameras) {
    // Stored before the wizard opens, so that the data source page starts with a valid size and
    // lets Next pass. 500 mm is the true length of the rig's wand.
    GetSettings().SetInt("WandSize", 500);
    StartWith({});
    // Keeps the first ones: with cameras = 3 only index 3 is unticked, and with the default the
    // loop doesn't run.
    for (int camera = cameras; camera < kCameras; ++camera) Untick(camera);
    // Read, changed in one place and written back, so that the module's other settings stay as
    // they are. It is done before the wand module's page is reached.
    CWandCalibrationSettings settings = DocGetWandModule()->GetSettings();
    settings.samplingSpeed = 100;
    DocGetWandModule()->SetSettings(settings);
    GoTo(CalPage::kWandModule);
    Wand();
  }
  void Wand() {
    ASSERT_TRUE(WorkUntil([&] { return CanPress(WandDialog::kStartWanding); }));
    Press(WandDialog::kStartWanding);
    Wave(300);
  }
  void SolveThreeMarkers(int cameras = kCameras) {
    WaveThreeMarkers(cameras);
    Solve();
  }
  void Solve() {
    // The wanding is graded now and then, as frames come.
    ASSERT_TRUE(WorkUntil([&] { return Wave(1), CanPress(WandDialog::kCalculate); }));
    // While it solves, the module writes its interim results to the cameras. A change from this
    // snapshot shows that the new calculation has got somewhere, so a result left from an earlier
    // one isn't mistaken for it.
    const auto before = GetCalibrations();
    Press(WandDialog::kCalculate);
    ASSERT_TRUE(WorkUntil([&] { return GetCalibrations() != before && IsSolved(); }));
  }
  bool IsSolved() {
    // Where the solver is slow, its first results are still some millimetres off.
    const CWandCalibrationEngine& engine = *DocGetWandModule()->GetEngine();
    // An Apply button that can be pressed isn't enough, since it is offered for rough results too.
    // The solver must also have reached the global stage, with a mean wand error below 1 mm.
    return CanPress(WandDialog::kApplyResult) && engine.GetState() >= WandState::kGlobalInitial &&
           engine.GetDisplay().meanWandErrorMm < 1;
  }
  // And lets it solve the same wave again, up to the floor's page.
  void CorrectWandSize(const QString& text) {
    // No new wave is needed: samples survive a change of size and are solved again on return to
    // the wand module. Applying the result makes it a new calibration, whose floor isn't set.
    GoBackTo(CalPage::kDataSource);
    ChooseWandSize(text);
    GoTo(CalPage::kWandModule);
    ASSERT_TRUE(WorkUntil([&] { return IsSolved(); }));
    Press(WandDialog::kApplyResult);
    GoTo(CalPage::kGroundPlane);
  }
  void SetFloor(const RigPoints& markers) {
    // The button is enabled once the page has recognised an L among the reconstructed markers,
    // which takes some frames. The L is therefore shown again and again until then.
    ASSERT_TRUE(ShowUntil(markers, [&] { return CanPress(FloorPage::kSetGroundPlane); }));
    Press(FloorPage::kSetGroundPlane);
  }

  using Calibration = std::tuple<bool, CMatrix4, CMatrix4, StoredCalibResult>;
  static std::vector<Calibration> GetCalibrations() {
    std::vector<Calibration> all;
    // Goes by serial and not by the document's list, since that changes with the mode and with the
    // ticked cameras. It stops at the first serial that isn't found.
    for (int i = 0; const auto c = DocFindCamera(WandRig::kFirstSerial + i, false); ++i) {
      all.emplace_back(c->calibrated, c->pose, c->lens, c->calib_result);
    }
    return all;
  }
  // In metres, for the camera that is furthest off. It means something only when the document's
  // origin, directions and scale are those of the rig, so after CalibrateTruly or after a floor
  // set by kTrueL.
  float WorstCameraError() {
    float worst = 0;
    for (int i = 0; i < kCameras; ++i) {
      worst = std::max(worst, Distance(DocFindCamera(WandRig::kFirstSerial + i, true)->position,
                                       ToVector(rig_.cameras[i].position)));
    }
    return worst;
  }
  // Of the review's lines; 0 when there are hardly any.
  static float MedianWandLength() {
    const std::vector<CVector3> path = TraceThreeMarkerWand(*DocGetWandModule()).path;
    std::vector<float> lengths;
    // The path holds three points for each position of the wand, and the first and third are its
    // ends. The median ignores a few badly reconstructed positions. With 50 lengths or fewer the
    // result is 0, which fails every comparison with a real wand length.
    for (size_t i = 0; i < path.size(); i += 3) lengths.push_back(Distance(path[i], path[i + 2]));
    std::ranges::sort(lengths);
    return lengths.size() > 50 ? lengths[lengths.size() / 2] : 0;
  }
  QString Text(int id) { return Find<QLabel>(id)->text(); }

  WandRig rig_ = WandRig::Ring(kCameras, 3, 0);
  int32_t frame_id_ = 0;
  // The index of the camera that sees nothing, or -1 for none.
  int covered_camera_ = -1;
  // Bright spots in the room, which Deliver adds to each frame, also to one without a wand.
  RigPoints reflections_;
  // What each device hides. Blocking in the wizard doesn't fill this; a test copies the cameras'
  // rectangles here.
  std::array<std::vector<BlockingRectangle>, kCameras> masks_;
};

// Walks the whole route and back: capture, take file, calculation, floor and calibration file,
// then the saved take as recorded data, first with the cameras connected and then without them.
TEST_F(CalibrationWizardTest, OneMarkerLeadsFromNothingToAFileAndItsTakeToTheSameCameras) {
  SetAppMode(AppMode::kEdit);
  CaptureOneMarker();
  Press(CapturePage::kSaveTake);
  // The first answer lies in a folder that doesn't exist. Saving fails, the wizard stays on its
  // page and tells why, and the next press takes the second answer. The calibration file is
  // treated the same way below.
  prompt_.files = {folder_ / "missing/wand.pt2", folder_ / "wand.pt2"};
  Press(kNext);
  EXPECT_EQ(PageId(), CalPage::kWandCapture);
  EXPECT_THAT(std::exchange(prompt_.told, {}), ElementsAre(HasSubstr("missing")));
  Press(kNext);
  EXPECT_FALSE(CanPress(kNext));
  Calculate();
  GoTo(CalPage::kGroundPlane);
  SetFloor(kTrueL);
  EXPECT_LT(WorstCameraError(), 0.1F);

  GoTo(CalPage::kSave);
  prompt_.files = {folder_ / "missing/lab.cal", folder_ / "lab.cal"};
  Press(kFinish);
  EXPECT_EQ(PageId(), CalPage::kSave);
  EXPECT_THAT(std::exchange(prompt_.told, {}), ElementsAre(HasSubstr("missing")));
  Press(kFinish);
  EXPECT_EQ(PageId(), 0);
  EXPECT_THAT(prompt_.file_requests.back().path, testing::EndsWith("_CalibResult.cal"));
  EXPECT_EQ(prompt_.file_requests.back().panel, FilePanel::kNone) << "the file has no title";
  EXPECT_TRUE(DocIsCalibrated());
  // The captured take was the wizard's own and doesn't stay in the document after Finish. It
  // survives in the file that was saved.
  EXPECT_EQ(DocGet2DTakeCount(), 0);

  document_->OnNewDocument();
  ConnectCameras();
  document_->LoadFile(folder_ / "lab.cal");
  EXPECT_LT(WorstCameraError(), 0.1F);

  // With the cameras at hand, recorded data gets its floor too.
  StartWith({SourcePage::kRecordedData});
  EnterInto(Find(SourcePage::kFile), ToQt(folder_ / "wand.pt2"));
  // Forward, back and forward again: the same file must not be loaded a second time, so the
  // document still has one take.
  Press(kNext);
  Press(kBack);
  GoTo(CalPage::kCalculation);
  EXPECT_EQ(DocGet2DTakeCount(), 1);
  Calculate();
  // Before the floor is set, a one-marker result has an arbitrary origin and scale, so it is more
  // than a metre off. The L gives it both.
  EXPECT_GT(WorstCameraError(), 1);
  GoTo(CalPage::kGroundPlane);
  SetFloor(kTrueL);
  EXPECT_LT(WorstCameraError(), 0.1F);
  EXPECT_THAT(prompt_.told, IsEmpty());

  // Without them it can't, and Exit takes the result from cameras that only the take has brought.
  ExitWizard();
  document_->OnNewDocument();
  StartWith({SourcePage::kRecordedData});
  EnterInto(Find(SourcePage::kFile), ToQt(folder_ / "wand.pt2"));
  GoTo(CalPage::kCalculation);
  Calculate();
  EXPECT_GT(TraceOneMarker(document_->Get2DTakes()->GetTakeStream().GetTake()).path.size(), 900U);
  GoTo(CalPage::kGroundPlane);
  EXPECT_TRUE(Text(FloorPage::kAdvice).contains("can't be set"));
  GoTo(CalPage::kSave);
  ExitWizard();
  SetAppMode(AppMode::kEdit);
  EXPECT_FALSE(DocIsCalibrated() || DocGetCamera(0)->calibrated);
}

// Calculating writes to the cameras, but that is provisional until "Apply Result". Going back
// stops the solver and restores the former calibration while the samples stay, so the result can
// still be applied on return. Exit takes back even an applied one.
TEST_F(CalibrationWizardTest, ThreeMarkersCountOnlyOnceTheyAreApplied) {
  CalibrateTruly();
  const auto before = GetCalibrations();
  SolveThreeMarkers();
  EXPECT_FALSE(CanPress(kNext));
  Press(kBack);
  EXPECT_TRUE(GetCalibrations() == before);
  EXPECT_FALSE(DocGetWandModule()->GetEngine()->IsSolverRunning());
  EXPECT_GT(DocGetWandModule()->SampleCount(WandRig::kFirstSerial), 0);

  Press(kNext);
  Press(WandDialog::kApplyResult);
  GoTo(CalPage::kLines);
  EXPECT_NEAR(MedianWandLength(), 0.5, 0.005);

  ExitWizard();
  EXPECT_TRUE(GetCalibrations() == before);
  EXPECT_EQ(GetReconstructionSettings().residual, ReconstructionSettings().residual);
  EXPECT_FALSE(DocGetWandModule()->GetEngine());
}

TEST_F(CalibrationWizardTest, AWandSizeThatIsCorrectedLaterHolds) {
  SolveThreeMarkers();
  // The rig's wand keeps its 500 mm. The chosen size just sets the scale, so calling it 400 mm
  // makes each reconstructed wand 0.4 m long. The second round shows that the way back to the true
  // size works as well.
  for (const auto& [size, length] : {std::pair("400 mm", 0.4), std::pair("500 mm", 0.5)}) {
    SCOPED_TRACE(size);
    GoBackTo(CalPage::kDataSource);
    ChooseWandSize(size);
    GoTo(CalPage::kWandModule);
    EXPECT_FALSE(CanPress(kNext));
    ASSERT_TRUE(WorkUntil([&] { return IsSolved(); }));
    Press(WandDialog::kApplyResult);
    GoTo(CalPage::kLines);
    EXPECT_NEAR(MedianWandLength(), length, 0.005);
  }
  // So does one that is corrected in the panel.
  Press(kBack);
  const GridUser grid(Find<PropertyGrid>(WandDialog::kSettingsGrid));
  grid.Choose("Quellin", "Small (250mm)");
  // A size chosen in the panel makes the applied result outdated, so Next is switched off and
  // "Calculate" becomes the suggested step. The data source page has to show the same size
  // afterwards.
  EXPECT_TRUE(WorkUntil([&] { return !CanPress(kNext); }));
  EXPECT_TRUE(WorkUntil([&] { return BlueButton() == "Calculate"; })) << BlueButton();
  Press(WandDialog::kCalculate);
  ASSERT_TRUE(WorkUntil([&] { return IsSolved(); }));
  GoBackTo(CalPage::kDataSource);
  EXPECT_EQ(Find<QComboBox>(SourcePage::kWandSize)->currentText(), "250 mm");
  ExitWizard();
  StartWith({});
  EXPECT_EQ(Find<QComboBox>(SourcePage::kWandSize)->currentText(), "250 mm") << "the next day";
}

// Leaving the page interrupts the wanding. The samples collected so far stay, but new frames add
// none until "Start Wanding" is pressed again: the 20 frames waved in between leave the count as
// it was.
TEST_F(CalibrationWizardTest, WhoCorrectsTheWandDuringTheWaveGoesOnWithStartWanding) {
  WaveThreeMarkers();
  const auto count = [] { return DocGetWandModule()->SampleCount(WandRig::kFirstSerial); };
  const int before = count();
  GoBackTo(CalPage::kDataSource);
  ChooseWandSize("400 mm");
  GoTo(CalPage::kWandModule);
  Wave(20);
  EXPECT_EQ(count(), before) << "the wand may lie on a table";
  Wand();
  EXPECT_GT(count(), before);
  Solve();
  Press(WandDialog::kApplyResult);
  GoTo(CalPage::kLines);
  EXPECT_NEAR(MedianWandLength(), 0.4, 0.005);
}

// The wand module looks at the same frames as the main window's recording, and neither its start
// nor its reset may end that recording. The 300 frames of Wand must therefore be in the take.
TEST_F(CalibrationWizardTest, ATakeOfTheMainWindowIsRecordedOnWhateverTheWandingDoes) {
  GetSettings().SetInt("WandSize", 500);
  StartWith({});
  GoTo(CalPage::kWandModule);
  ASSERT_TRUE(SetRecordingState(true));
  Wand();
  EXPECT_TRUE(Recording::Get().IsRunning());
  Press(WandDialog::kReset);
  EXPECT_TRUE(Recording::Get().IsRunning());
  SetRecordingState(false);
  EXPECT_GE(DocGet2DTakeFrameCount(-1), 300);
}

// Next would set the cameras up for the preview, and Exit would put their settings back. Both
// would change a take that is being recorded, so each is refused with its own message and the page
// stays. When the recording has ended, Next works.
TEST_F(CalibrationWizardTest, NoStepChangesTheCamerasOfATakeOfTheMainWindow) {
  ConnectCameras();
  SetCameraExposure(-1, 77, 100);
  StartWith({SourcePage::kGroundPlaneOnly});
  GoTo(CalPage::kCaptureVolume);
  StartStopAllCameras(true);
  ASSERT_TRUE(SetRecordingState(true));
  const CameraSettings before = GetCommonCameraSettings();
  Press(kNext);
  ExitWizard();
  EXPECT_THAT(std::exchange(prompt_.told, {}),
              ElementsAre(HasSubstr("recording a take"), HasSubstr("recording a take")));
  EXPECT_EQ(PageId(), CalPage::kCaptureVolume);
  EXPECT_EQ(GetCommonCameraSettings().exposure, before.exposure);
  EXPECT_EQ(GetCommonCameraSettings().video_type, before.video_type);
  SetRecordingState(false);
  prompt_.told.clear();  // it has seen nothing
  Press(kNext);
  EXPECT_EQ(PageId(), CalPage::kPreview);
}

// The wizard's capture is a recording too, and a second one can't begin beside the main window's.
// The press is refused without a countdown, and the user has to press again later.
TEST_F(CalibrationWizardTest, OneMarkerWaitsForTheEndOfATakeOfTheMainWindow) {
  StartWith({SourcePage::kOneMarkerWand});
  GoTo(CalPage::kWandCapture);
  EnterInto(Find(CapturePage::kStartDelay), "0");
  ASSERT_TRUE(SetRecordingState(true));
  Press(CapturePage::kStartCapture);
  EXPECT_THAT(prompt_.told, ElementsAre(HasSubstr("recording a take")));
  EXPECT_EQ(Text(CapturePage::kStatus), "Ready");
  SetRecordingState(false);
  Press(CapturePage::kStartCapture);
  EXPECT_EQ(Text(CapturePage::kStatus), "Capturing");
}

TEST_F(CalibrationWizardTest, ACustomWandLeadsToTheFieldForItsLength) {
  StartWith({});
  ChooseWandSize("Custom: Enter size in Wand Capture page");
  GoTo(CalPage::kWandModule);
  const auto is_in_sight = [&] {
    const GridUser grid(Find<PropertyGrid>(WandDialog::kSettingsGrid));
    const PropertyItem& length = grid.Row("Wand Length (mm)");
    // Being selected isn't enough, as the row could lie below the visible part of the grid. Its
    // rectangle must be wholly inside the viewport.
    return length.isSelected() && length.treeWidget()->viewport()->rect().contains(
                                      length.treeWidget()->visualItemRect(&length));
  };
  EXPECT_TRUE(WorkUntil(is_in_sight));
}

// Going back and forth or choosing another calibration type doesn't touch an applied result.
// Leaving out a camera does: its samples no longer fit, so Next is switched off and the wanding
// begins anew.
TEST_F(CalibrationWizardTest, AnAppliedResultLeadsOnForAsLongAsItFits) {
  SolveThreeMarkers();
  Press(WandDialog::kApplyResult);
  EXPECT_TRUE(CanPress(kNext));
  Press(kBack);
  Press(kNext);
  EXPECT_TRUE(CanPress(kNext));
  EXPECT_FALSE(CanPress(WandDialog::kApplyResult) || CanPress(WandDialog::kCalculate));
  for (const char* const type : {"Refine", "Full"}) {
    const GridUser grid(Find<PropertyGrid>(WandDialog::kSettingsGrid));
    grid.Choose("Calibration Type", type);
    // Lets events run for 300 ms, so that a Next button that goes off with some delay would be
    // noticed.
    WorkUntil([deadline = QDeadlineTimer(300)] { return deadline.hasExpired(); });
    EXPECT_TRUE(CanPress(kNext)) << type << " is for the next wanding";
  }
  GoBackTo(CalPage::kDataSource);
  Untick(0);
  GoTo(CalPage::kWandModule);
  EXPECT_FALSE(CanPress(kNext));
  EXPECT_TRUE(WorkUntil([&] { return CanPress(WandDialog::kStartWanding); }));
}

// The calibration type is forgotten when the wizard closes, as refining by default would build on
// whatever calibration is there. The quality is a lasting preference and is kept.
TEST_F(CalibrationWizardTest, RefinesOnlyInTheRunInWhichThatWasChosen) {
  GetSettings().SetInt("WandSize", 500);
  // Looks the grid up at each use, since the wizard is closed and opened again in between.
  const auto in_panel = [this] { return GridUser(Find<PropertyGrid>(WandDialog::kSettingsGrid)); };
  StartWith({});
  GoTo(CalPage::kWandModule);
  in_panel().Choose("Calibration Type", "Refine");
  in_panel().Choose("Quality", "High");
  GoBackTo(CalPage::kDataSource);
  GoTo(CalPage::kWandModule);
  EXPECT_EQ(in_panel().Text("Calibration Type"), "Refine");
  ExitWizard();
  StartWith({});
  GoTo(CalPage::kWandModule);
  EXPECT_EQ(in_panel().Text("Calibration Type"), "Full");
  EXPECT_EQ(in_panel().Text("Quality"), "High");
}

TEST_F(CalibrationWizardTest, ClosingTheProgramAsksOnceAboutATakeBesideTheWizard) {
  GetSettings().SetInt("WandSize", 500);
  StartWith({});
  GoTo(CalPage::kWandModule);
  ASSERT_TRUE(SetRecordingState(true));
  Wave(5);
  // A question without a prepared answer counts as refused, so the program stays open, the take
  // runs on and the wizard keeps its page. The second attempt has two answers: one ends the take,
  // the other leaves the wizard.
  EXPECT_FALSE(main_->close());
  EXPECT_TRUE(Recording::Get().IsRunning());
  EXPECT_EQ(PageId(), CalPage::kWandModule);
  prompt_.answers = {Answer::kYes, Answer::kYes};
  EXPECT_TRUE(main_->close());
  EXPECT_EQ(PageId(), 0);
  EXPECT_EQ(DocGet2DTakeFrameCount(-1), 5);
  constexpr const char* kEndIt = "A take is being recorded. End it?";
  EXPECT_THAT(prompt_.asked,
              ElementsAre(kEndIt, kEndIt, "Are you sure you want to exit the wizard?"));
}

// A camera without samples keeps the grade at its lowest, so the wave can't be calculated.
// Unticking it changes the set of cameras, after which a fresh wave of the remaining three is
// enough.
TEST_F(CalibrationWizardTest, ACoveredCameraCanBeLeftOutLater) {
  covered_camera_ = 1;
  WaveThreeMarkers();
  EXPECT_EQ(DocGetWandModule()->GetEngine()->GetDisplay().grade, kGradeBeginWanding);
  GoBackTo(CalPage::kDataSource);
  Untick(covered_camera_);
  GoTo(CalPage::kWandModule);
  Wand();
  Solve();
  Press(WandDialog::kApplyResult);
  GoTo(CalPage::kLines);
  EXPECT_NEAR(MedianWandLength(), 0.5, 0.005);
}

// Without "Reset", and without closing the wizard.
TEST_F(CalibrationWizardTest, EveryMistakeIsPutRightByGoingBack) {
  // It begins with the wrong kind of wand, and then with the wrong size of the right one.
  StartWith({SourcePage::kOneMarkerWand});
  // The wrong wand is noticed late, on the capture page, from which the way back must still allow
  // the other kind.
  GoTo(CalPage::kWandCapture);
  GoBackTo(CalPage::kDataSource);
  Press(SourcePage::kThreeMarkerWand);
  ChooseWandSize("250 mm");
  GoTo(CalPage::kWandModule);

  // Something shines in the room. The camera settings don't help, so it is blocked.
  reflections_ = {{0.8, 0.4, 0.3}};
  const auto start_wanding = [&] {
    ASSERT_TRUE(WorkUntil([&] { return CanPress(WandDialog::kStartWanding); }));
    Press(WandDialog::kStartWanding);
  };
  start_wanding();
  // The wizard asks what to do about the bright spot. This answer sends the user to the preview
  // page, and Next leads from there back to the wanding.
  prompt_.task_buttons = {CDwenTaskDialog::kCameraSettings};
  ASSERT_TRUE(ShowUntil(rig_.WandAt(1), [&] { return PageId() == CalPage::kPreview; }));
  Press(kNext);
  start_wanding();
  Show(rig_.WandAt(1));
  prompt_.task_buttons = {CDwenTaskDialog::kBlockMarkers, CDwenTaskDialog::kBlockMarkers};
  {
    // The main thread is busy in WorkUntil, but blocking needs frames while it runs. This thread
    // sends the empty room, so that only the reflection is seen and masked. Nothing else may call
    // Deliver meanwhile, since the frame number isn't guarded; the scope's end stops and joins the
    // thread.
    const std::jthread room([&](const std::stop_token& stop) {
      for (; !stop.stop_requested(); QThread::msleep(10)) Deliver({});
    });
    ASSERT_TRUE(WorkUntil([&] { return prompt_.task_buttons.empty(); }));
  }
  for (int i = 0; i < kCameras; ++i) {
    // From here on Deliver leaves out the masked points, as real devices would. One rectangle per
    // camera covers the one reflection.
    masks_[i] = std::dynamic_pointer_cast<CLumoraCam>(DocGetCamera(i))->blocking_rectangles;
    EXPECT_EQ(masks_[i].size(), 1U) << i;
  }

  // One camera was covered all the time, and is left out.
  covered_camera_ = 2;
  Wave(150);
  GoBackTo(CalPage::kDataSource);
  Untick(covered_camera_);
  GoTo(CalPage::kWandModule);
  // Counted to show that the blocked reflection raises no further question during the second
  // wanding.
  const size_t warnings = prompt_.asked.size();
  Wand();
  Solve();
  EXPECT_EQ(prompt_.asked.size(), warnings);
  Press(WandDialog::kApplyResult);
  GoTo(CalPage::kLines);
  EXPECT_NEAR(MedianWandLength(), 0.25, 0.005);

  CorrectWandSize("500 mm");
  EXPECT_TRUE(Text(FloorPage::kAdvice).endsWith("where markers were blocked, lay it elsewhere."));
  SetFloor(kTrueL);
  // Corner and far end of the long arm must each be found within 2 mm, with no fourth marker.
  // Since they are 0.4 m apart, this also shows that the scale is right after the size was
  // corrected to 500 mm.
  const auto has_l = [] {
    const auto markers = DocGet3DMarkerSet(-1);
    if (markers == nullptr || markers->GetCount() != 3) return false;
    return markers->DistanceToNearest({0, 0.053F, 0}) < 0.002F &&
           markers->DistanceToNearest({0, 0.053F, 0.4F}) < 0.002F;
  };
  EXPECT_TRUE(ShowUntil(kTrueL, has_l)) << "the long arm isn't 400 mm long";
  EXPECT_THAT(prompt_.told, IsEmpty());
}

TEST_F(CalibrationWizardTest, TwoCamerasAreEnoughForThreeMarkers) {
  SolveThreeMarkers(2);
  Press(WandDialog::kApplyResult);
  GoTo(CalPage::kLines);
  EXPECT_NEAR(MedianWandLength(), 0.5, 0.005);
  GoTo(CalPage::kGroundPlane);
  EXPECT_TRUE(Text(FloorPage::kAdvice).contains("\"Min Ray Count\" asks for 3 cameras"));
  // Two cameras give a marker two rays at most. With the default minimum of 3 no marker would ever
  // be reconstructed, and SetFloor would wait in vain.
  EnterInto(Find(1091), "2");
  SetFloor(kTrueL);
}

TEST_F(CalibrationWizardTest, AResultThatLeavesOutACameraInUseLeadsNoFurther) {
  SolveThreeMarkers(kCameras - 1);
  Press(WandDialog::kApplyResult);
  // The fourth camera joins after the result was applied, so it has no part in it. Next is
  // refused, and the message names the camera.
  DocActivateCamera(WandRig::kFirstSerial + kCameras - 1);
  Press(kNext);
  EXPECT_EQ(PageId(), CalPage::kWandModule);
  EXPECT_THAT(std::exchange(prompt_.told, {}),
              ElementsAre(HasSubstr("leaves out " + DocGetCamera(kCameras - 1)->name + ",")));
}

// The list is filled anew when a device appears. Of its five rows only row 1 may be unticked
// afterwards: the newcomer is ticked, and the user's choice stays.
TEST_F(CalibrationWizardTest, ACameraThatJoinsTheListTicksNoneThatWasLeftOut) {
  StartWith({});
  Untick(1);
  devices_.push_back(std::make_unique<MarkerDevice>(2000));
  devices_.back()->GetCamera().SetCameraID(kCameras + 1);
  const auto* const list = Find<QTreeWidget>(SourcePage::kCameraList);
  ASSERT_TRUE(WorkUntil([&] { return list->topLevelItemCount() == kCameras + 1; }));
  for (int row = 0; row <= kCameras; ++row) {
    EXPECT_EQ(list->topLevelItem(row)->checkState(0) == Qt::Checked, row != 1) << row;
  }
}

TEST_F(CalibrationWizardTest, ALookAtATakeOfOtherCamerasKeepsNoResultBack) {
  CalibrateTruly();
  StartStopAllCameras(true);
  SetRecordingState(true);
  Wave(10);
  SetRecordingState(false);
  StartStopAllCameras(false);
  SolveThreeMarkers(kCameras - 1);
  Press(WandDialog::kApplyResult);
  // Edit mode shows the take's four cameras, though the result covers three. Next must judge by
  // the cameras in use and not by those on display, and brings the three back.
  SetAppMode(AppMode::kEdit);
  ASSERT_EQ(DocGetCameraCount(), kCameras);
  Press(kNext);
  EXPECT_EQ(PageId(), CalPage::kLines) << testing::PrintToString(prompt_.told);
  EXPECT_EQ(DocGetCameraCount(), kCameras - 1);
}

// The 3D view has to move so that what lies on the floor can be clicked. The markers are shown in
// three combinations: wand alone, L with a fourth marker, and both together.
TEST_F(CalibrationWizardTest, TheLCanBeSelectedWhereverTheWandWasWhenTheFloorCame) {
  rig_.noise = 0;
  CalibrateTruly();
  StartWith({SourcePage::kGroundPlaneOnly});
  GoTo(CalPage::kGroundPlane);
  C3DView& view = *Wizard().GetViewWindow(0)->GetViews()[C3DView::kUser];
  const auto are_in_picture = [&](const RigPoints& markers) {
    return std::ranges::all_of(markers, [&](const RigPoint& marker) {
      const std::optional<QPointF> place = view.Project(ToVector(marker));
      return place && QRectF(0, 0, view.GetWidth(), view.GetHeight()).contains(*place);
    });
  };
  const RigPoints wand = {{0.7, 1.9, 0.9}, {0.88, 1.9, 0.9}, {1.2, 1.9, 0.9}};
  // Waits until the view has settled on the raised wand and the L's place is outside the picture.
  // Otherwise the next step could pass without any movement of the view.
  ASSERT_TRUE(ShowUntil(wand, [&] { return are_in_picture(wand) && !are_in_picture(kTrueL); }));
  RigPoints all = kTrueL;
  all.push_back({0.7, 0.3, -0.5});
  EXPECT_TRUE(ShowUntil(all, [&] { return are_in_picture(all); })) << "the wand is gone";
  all.insert(all.end(), wand.begin(), wand.end());
  EXPECT_TRUE(ShowUntil(all, [&] { return are_in_picture(all); })) << "it lies on a table";

  // Whoever goes near to select them isn't sent away again.
  view.LookFrom(view.GetTarget() + (view.GetEye() - view.GetTarget()) * 0.2F, view.GetTarget());
  for (int look = 0; look < 30; ++look) Show(all);
  EXPECT_FALSE(are_in_picture(all));
}

TEST_F(CalibrationWizardTest, AnLThatLiesTheOtherWayRoundTurnsNoWorldUpsideDown) {
  CalibrateTruly();
  StartWith({SourcePage::kGroundPlaneOnly});
  GoTo(CalPage::kGroundPlane);
  RigPoints mirrored = kTrueL;
  // Negating x puts the short arm on the other side of the long one. No rotation about the
  // vertical makes that the expected L, just turning it over would, and then up would become down.
  for (RigPoint& marker : mirrored) marker.x = -marker.x;
  ASSERT_TRUE(ShowUntil(
      mirrored, [&] { return Text(FloorPage::kAdvice).contains("lies the other way round"); }));
  // One frame could pass before the page has judged it, so the button is looked at after 30 more.
  for (int look = 0; look < 30; ++look) Show(mirrored);
  EXPECT_FALSE(CanPress(FloorPage::kSetGroundPlane));
  SetFloor(kTrueL);
}

TEST_F(CalibrationWizardTest, AFormerCalibrationOfTheWrongSizeIsScaledByTheL) {
  rig_.noise = 0;
  CalibrateTruly();
  // Shrinks the calibrated room to 0.8 of its size, so the 400 mm arm measures 0.8 * 400 = 320 mm.
  for (int i = 0; i < kCameras; ++i) DocGetCamera(i)->ApplyGroundPlane({}, 0.8F, 0);
  StartWith({SourcePage::kGroundPlaneOnly});
  GoTo(CalPage::kGroundPlane);
  EXPECT_TRUE(ShowUntil(
      kTrueL, [&] { return Text(FloorPage::kAdvice).contains("tick \"Scale Capture Volume\""); }));
  EXPECT_EQ(BlueButton(), "Set Ground Plane");
  // Set once without the scaling and then once with it. After the second time the cameras are back
  // at their true places to within 1 cm.
  SetFloor(kTrueL);
  Press(FloorPage::kScaleVolume);
  ASSERT_TRUE(ShowUntil(kTrueL, [&] { return BlueButton() == "Set Ground Plane"; }));
  SetFloor(kTrueL);
  EXPECT_LT(WorstCameraError(), 0.01F);
  EXPECT_TRUE(
      ShowUntil(kTrueL, [&] { return Text(FloorPage::kAdvice).contains("ground plane is set"); }));
}

TEST_F(CalibrationWizardTest, AsksWhetherAFloorThatWasForgottenIsToBeSet) {
  rig_.noise = 0;
  CalibrateTruly();
  // The usual L, shifted by 1 m along x. If the floor is set by it, the origin moves there and
  // each camera ends up 1 m from its true position; if not, the error stays near 0. The loop tells
  // the two answers apart by this.
  const RigPoints aside = {{1, 0.053, 0}, {1, 0.053, 0.4}, {1.2, 0.053, 0}};
  StartWith({SourcePage::kGroundPlaneOnly});
  GoTo(CalPage::kGroundPlane);
  for (const auto& [answer, offset] :
       {std::pair(Answer::kNo, 0.0F), std::pair(Answer::kYes, 1.0F)}) {
    ASSERT_TRUE(ShowUntil(aside, [&] { return CanPress(FloorPage::kSetGroundPlane); }));
    prompt_.answers = {answer};
    Press(kNext);
    EXPECT_EQ(PageId(), CalPage::kReview);
    EXPECT_NEAR(WorstCameraError(), offset, 0.01F);
    Press(kBack);
  }
  EXPECT_EQ(prompt_.asked.size(), 2U);
  // The floor was set in the second round, so an L that could be used again raises no question.
  ASSERT_TRUE(ShowUntil(kTrueL, [&] { return CanPress(FloorPage::kSetGroundPlane); }));
  GoTo(CalPage::kReview);
  EXPECT_EQ(prompt_.asked.size(), 2U) << "once it is set";
}

TEST_F(CalibrationWizardTest, NoNewCalibrationIsLeftWithoutAFloorUnasked) {
  const auto is_asked = [this](const char* what) {
    // Takes the questions out of the list, so the next check begins with an empty one. It wants
    // exactly one question and a wizard that is still on the floor's page.
    const std::vector<std::string> asked = std::exchange(prompt_.asked, {});
    return PageId() == CalPage::kGroundPlane && asked.size() == 1 &&
           asked[0].find(what) != std::string::npos;
  };
  SolveThreeMarkers();
  Press(WandDialog::kApplyResult);
  GoTo(CalPage::kGroundPlane);
  // With no answer prepared, the question is dismissed and the page stays.
  Press(kNext);  // and Escape
  EXPECT_TRUE(is_asked("The floor isn't set yet"));
  prompt_.answers = {Answer::kYes};
  Press(kNext);
  EXPECT_TRUE(is_asked("The floor isn't set yet")) << "there is no L yet by which it could be set";
  prompt_.answers = {Answer::kNo};
  Press(kNext);
  EXPECT_EQ(PageId(), CalPage::kReview);
  Press(kBack);
  SetFloor(kTrueL);
  // Passing the lines again without a new result doesn't make the calibration a new one, so the
  // floor that was set still counts.
  GoBackTo(CalPage::kLines);
  prompt_.asked.clear();
  GoTo(CalPage::kReview);
  EXPECT_THAT(prompt_.asked, IsEmpty()) << "it is the same calibration";

  CorrectWandSize("400 mm");
  Press(kNext);
  EXPECT_TRUE(is_asked("The floor isn't set yet")) << "the former one had it";

  ExitWizard();
  // One marker gives no length to measure by, so the question names the scale along with the
  // floor.
  CaptureOneMarker();
  Press(kNext);
  Calculate();
  GoTo(CalPage::kGroundPlane);
  prompt_.asked.clear();
  Press(kNext);
  EXPECT_TRUE(is_asked("Neither scale nor floor is set yet"));
}

TEST_F(CalibrationWizardTest, AFormerCalibrationHasItsFloor) {
  CalibrateTruly();
  StartWith({SourcePage::kGroundPlaneOnly});
  // A question about a missing floor would have kept the wizard on the floor's page, so reaching
  // the review shows that none held it up.
  GoTo(CalPage::kReview);
  ExitWizard();
  prompt_.asked.clear();

  // Also once it is refined.
  WaveThreeMarkers();
  const GridUser grid(Find<PropertyGrid>(WandDialog::kSettingsGrid));
  // A full calibration puts the origin somewhere in the wave. Refining starts from the cameras'
  // present places, so the floor they had still holds and no question may come.
  grid.Choose("Calibration Type", "Refine");
  Solve();
  Press(WandDialog::kApplyResult);
  GoTo(CalPage::kReview);
  EXPECT_THAT(prompt_.asked, IsEmpty());
}

// The calibration rests on the wand's size. If an L then measures 320 mm and not 400, either the
// wand's size or the L is wrong, and the page suggests "< Back" to correct the wand. It goes on
// saying so after the floor is set, until an L of the right size is seen.
TEST_F(CalibrationWizardTest, AnLOfAnotherSizeTellsOfAWrongWand) {
  SolveThreeMarkers();
  Press(WandDialog::kApplyResult);
  GoTo(CalPage::kGroundPlane);
  const auto tells = [this] {
    return Text(FloorPage::kAdvice).contains("measures 320 mm in place of 400");
  };
  const RigPoints small = {{0, 0.053, 0}, {0, 0.053, 0.32}, {0.16, 0.053, 0}};
  EXPECT_TRUE(ShowUntil(small, tells));
  EXPECT_EQ(BlueButton(), "< Back");
  SetFloor(small);
  EXPECT_TRUE(ShowUntil(small, tells)) << "also afterwards";
  EXPECT_EQ(BlueButton(), "< Back");
  EXPECT_TRUE(
      ShowUntil(kTrueL, [&] { return Text(FloorPage::kAdvice).contains("ground plane is set"); }));
  EXPECT_EQ(BlueButton(), "Next >");
}

TEST_F(CalibrationWizardTest, ARoomOfTwiceItsSizeTellsWhyNoMarkerIsFound) {
  CalibrateTruly();
  // The factor 2.2 moves the cameras so far out that their rays to the L exceed the longest ray
  // allowed. No marker is reconstructed, and the advice has to name the limit that causes it.
  for (int i = 0; i < kCameras; ++i) DocGetCamera(i)->ApplyGroundPlane({}, 2.2F, 0);
  StartWith({SourcePage::kGroundPlaneOnly});
  GoTo(CalPage::kGroundPlane);
  for (int look = 0; look < 30; ++look) Show(kTrueL);
  EXPECT_EQ(Text(FloorPage::kMarkerCount), "0 Markers");
  EXPECT_TRUE(Text(FloorPage::kAdvice).contains("\"Max Ray Len\" ends at 1000 cm"))
      << Text(FloorPage::kAdvice).toStdString();
}

TEST_F(CalibrationWizardTest, TheFloorAloneBringsBackNoCameraThatWasLeftOut) {
  CalibrateTruly();
  ASSERT_TRUE(StartStopAllCameras(true) && SetRecordingState(true));
  Wave(5);
  SetRecordingState(false);
  StartStopAllCameras(false);
  // Three cameras are in use, while the take that was recorded before has four. Playing it shows
  // all four, and the dialog must still count the three.
  UseCameras({DocGetCamera(0), DocGetCamera(2), DocGetCamera(3)});
  DocPlayInEditMode(PlayedData::k2D);
  ASSERT_EQ(DocGetCameraCount(), kCameras) << "those of the take";
  CSelectCameraDlg dialog;
  dialog.Open();
  EXPECT_EQ(dialog.Item<QLabel>(CSelectCameraDlg::kNote)->text(), "3 of 4 cameras selected.");

  const auto ticks = [this] {
    std::string ticks;
    // One letter for each row, x for ticked. "--xx" means that the user left out row 0 and that
    // row 1 isn't among the cameras in use. The full calibration ticks row 1 again, as it may
    // calibrate that one too, and row 0 stays as the user left it.
    for (int i = 0; i < kCameras; ++i) {
      const auto* const list = Find<QTreeWidget>(SourcePage::kCameraList);
      ticks += list->topLevelItem(i)->checkState(0) == Qt::Checked ? 'x' : '-';
    }
    return ticks;
  };
  StartWith({});
  Untick(0);
  Press(SourcePage::kGroundPlaneOnly);
  EXPECT_EQ(ticks(), "--xx") << "the user's own choice stays";
  Press(SourcePage::kFullCalibration);
  EXPECT_EQ(ticks(), "-xxx");
  Find<QTreeWidget>(SourcePage::kCameraList)->topLevelItem(0)->setCheckState(0, Qt::Checked);
  Press(SourcePage::kGroundPlaneOnly);
  EXPECT_EQ(ticks(), "x-xx");

  GoTo(CalPage::kGroundPlane);
  EXPECT_EQ(DocGetCameraCount(), kCameras - 1);
}

TEST_F(CalibrationWizardTest, TheFloorAloneMovesTheCamerasOnceToTheSelectedL) {
  CalibrateTruly();
  // The L is laid out turned by 0.7 rad and shifted, so setting the floor really has to move the
  // cameras. The fourth marker, 1.5 m up, keeps the page from knowing by itself which three are
  // meant.
  const CMatrix4 turn = CMatrix4::RotationY(0.7F) * CMatrix4::Translation({0.5F, 0, -0.3F});
  RigPoints markers;
  for (const RigPoint& marker : kTrueL) {
    const CVector3 moved = TransformPoint(ToVector(marker), turn);
    markers.push_back({moved.x, moved.y, moved.z});
  }
  markers.push_back({-0.5, 1.5, 0.2});
  rig_.noise = 0;
  SetCaptureVolumeLimits({100, -100, 200, 100, 100, -100});  // which would hide the L
  StartWith({SourcePage::kGroundPlaneOnly});
  GoTo(CalPage::kGroundPlane);
  const auto counts = [this](const char* text) {
    return [=, this] { return Text(FloorPage::kMarkerCount) == text; };
  };
  EXPECT_TRUE(ShowUntil({markers.back()}, counts("1 Marker")));
  ASSERT_TRUE(ShowUntil(markers, counts("4 Markers")));
  EXPECT_FALSE(CanPress(FloorPage::kSetGroundPlane));
  // On a busy machine a marker may go for a moment, and is no longer selected when it returns.
  ASSERT_TRUE(ShowUntil(markers, [&] {
    for (const auto& marker : DocGet3DMarkerSet(-1)->GetAll()) {
      // Picks the markers below 1 m, which are those of the L, and selects again one that has lost
      // its selection.
      if (marker->position.y < 1 && !IsMarkerSelected(marker->GetId())) {
        GetSelectList().AddNew(*marker);
      }
    }
    return CanPress(FloorPage::kSetGroundPlane);
  }));
  SetFloor(markers);
  // The same L can't be used twice by a second press, which would move the cameras once more.
  EXPECT_FALSE(CanPress(FloorPage::kSetGroundPlane));
  for (int i = 0; i < kCameras; ++i) {
    // The L now defines the origin, so applying the turn to a camera's new position must lead back
    // to its place in the rig, here to within 2 mm.
    const CVector3 back = TransformPoint(DocGetCamera(i)->position, turn);
    EXPECT_LT(Distance(back, ToVector(rig_.cameras[i].position)), 0.002F);
  }

  const auto distance_of_view = [this] {
    return Wizard().GetViewWindow(0)->GetViews()[C3DView::kUser]->GetEye().Length();
  };
  GoTo(CalPage::kReview);
  const float from_afar = distance_of_view();
  Press(kBack);
  // The view of the floor's page comes close to the L, to less than half the distance from which
  // the review looks at the room.
  EXPECT_TRUE(ShowUntil(kTrueL, [&] { return distance_of_view() < from_afar / 2; }));
  Press(kNext);
  // The limits were set aside while the floor was sought, as a lower limit of 100 cm would have
  // hidden the L at 5 cm. On the review page they are back.
  EXPECT_EQ(GetCaptureVolumeLimits().y_lower, 100);
  EnterInto(Find(1110), "250");
  // The input is held within its range: 9000 becomes 5000, and -300 becomes -100, the lower limit
  // of x, since the upper one can't go below it.
  EnterInto(Find(1106), "9000");
  EXPECT_EQ(GetCaptureVolumeLimits().x_upper, 5000);
  EnterInto(Find(1106), "-300");
  EXPECT_EQ(GetCaptureVolumeLimits(), (CaptureVolumeLimits{-100, -100, 250, 100, 100, -100}));
  Press(CCalWizReviewDlg::kLimitsOn);
  EXPECT_EQ(GetCaptureVolumeLimits(), CaptureVolumeLimits{});
  Press(CCalWizReviewDlg::kLimitsOn);
  GoTo(CalPage::kSave);
  Press(kFinish);  // the file dialog is cancelled
  EXPECT_EQ(PageId(), 0);
  EXPECT_EQ(GetCaptureVolumeLimits(), (CaptureVolumeLimits{200, -200, 250, -10, 200, -200}));
}

TEST_F(CalibrationWizardTest, ExitLosesNothingWhereverItComes) {
  CalibrateTruly();
  const auto before = GetCalibrations();
  const int video_type = GetCommonCameraSettings().video_type;
  // Each entry brings the wizard to a moment at which something is running or changed. Exit from
  // there must leave the calibration, the modes and the settings as they were.
  const std::pair<const char*, std::function<void()>> kMoments[] = {
      {"countdown",
       [&] {
         StartWith({SourcePage::kOneMarkerWand});
         GoTo(CalPage::kWandCapture);
         Press(CapturePage::kStartCapture);
       }},
      {"capture", [&] { StartCapture(), Wave(5); }},
      {"calculation", [&] { CaptureOneMarker(), Press(kNext), Press(CalculationPage::kStart); }},
      {"solver", [&] { SolveThreeMarkers(); }},
      {"reset of the solver",
       [&] {
         SolveThreeMarkers();
         Press(WandDialog::kReset);
         EXPECT_TRUE(GetCalibrations() == before);
       }},
      {"floor and limits",
       [&] {
         StartWith({SourcePage::kGroundPlaneOnly});
         GoTo(CalPage::kGroundPlane);
         EnterInto(Find(1087), "25");
         SetFloor({{1, 0, 0}, {1, 0, 0.4}, {1.2, 0, 0}});
         GoTo(CalPage::kReview);
         Press(CCalWizReviewDlg::kLimitsOn);
       }},
  };
  for (const auto& [moment, reach] : kMoments) {
    SCOPED_TRACE(moment);
    // An earlier moment may have left the rig with a single marker, so the three are put back
    // first.
    rig_.marker_shares = {0, 0.35, 1};
    reach();
    ExitWizard();
    ASSERT_EQ(PageId(), 0);
    EXPECT_TRUE(GetCalibrations() == before);
    EXPECT_TRUE(DocIsCalibrated() && CReconstruct3D::IsRunning());
    EXPECT_FALSE(CamerasRunning || Recording::Get().IsRunning() || DocGetWandModule()->GetEngine());
    EXPECT_EQ(DocGet2DTakeCount(), 0);
    EXPECT_EQ(GetReconstructionSettings().residual, ReconstructionSettings().residual);
    EXPECT_EQ(GetCaptureVolumeLimits(), CaptureVolumeLimits{});
    EXPECT_EQ(GetCommonCameraSettings().video_type, video_type);
  }
  // No new frame has come, but the last one follows its cameras back.
  EXPECT_TRUE(WorkUntil([] {
    const auto markers = DocGet3DMarkerSet(-1);
    // This is the end of the long arm from the last moment, in the coordinates from before. With
    // the discarded floor it would be near x = 0, so finding it at x = 1 shows that the markers
    // were computed again with the restored cameras.
    return markers != nullptr && markers->DistanceToNearest({1, 0, 0.4F}) < 0.01F;
  }));
}

TEST_F(CalibrationWizardTest, ExitFromEveryPageLeavesTheWorkstationAsItWas) {
  using namespace CalPage;
  CalibrateTruly();
  const auto before = GetCalibrations();
  // Gives one camera a video type of its own, so that putting back a single common value for all
  // of them would be noticed.
  SetCameraVideoType(1, 0);
  const auto get_video_types = [] {
    std::vector<int> types;
    for (int place = 0; const auto camera = GetPhysicalCamera(place); ++place) {
      types.push_back(static_cast<const CLumoraCam&>(*camera).GetSettings().video_type);
    }
    return types;
  };
  const std::vector<int> video_types = get_video_types();
  const CaptureVolumeLimits limits{100, -100, 200, 0, 100, -100};
  SetCaptureVolumeLimits(limits);
  // The pages of the one-marker route, welcome left out. Nothing is captured on the way, and Next
  // still leads past the capture and the calculation.
  for (const int page : {kDataSource, kCaptureVolume, kPreview, kWandCapture, kCalculation, kLines,
                         kGroundPlane, kReview, kSave}) {
    SCOPED_TRACE(page);
    SetAppMode(AppMode::kEdit);
    StartWith({SourcePage::kOneMarkerWand});
    GoTo(page);
    ExitWizard();
    ASSERT_EQ(PageId(), 0);
    EXPECT_EQ(CurrentAppMode, AppMode::kEdit);
    EXPECT_TRUE(GetCalibrations() == before && DocIsCalibrated());
    EXPECT_FALSE(CamerasRunning);
    EXPECT_EQ(GetCaptureVolumeLimits(), limits);
    EXPECT_EQ(get_video_types(), video_types);
  }
}

TEST_F(CalibrationWizardTest, AResultWithoutAFileIsKeptForTheNextStart) {
  CalibrateTruly();
  // Sends the cache to the test's folder, so that the kept files are counted there and the user's
  // own cache isn't touched.
  setenv("XDG_CACHE_HOME", folder_.path().c_str(), 1);
  document_->project_notes = std::make_shared<ProjectNotes>();
  const struct {
    const char* what;
    std::function<void()> end;
    size_t kept;
  } cases[] = {
      {"exit", [&] { ExitWizard(); }, 0},
      {"no file", [&] { Press(CCalWizSaveDlg::kSaveResult), Press(kFinish); }, 1},
      {"exit from another", [&] { ExitWizard(); }, 1},
      {"a file", [&] { prompt_.files = {folder_ / "lab.cal"}, Press(kFinish); }, 0},
  };
  // The cases build on each other, so their order matters: Exit keeps nothing, finishing without a
  // file keeps one copy, a later Exit leaves that copy alone, and saving to a file removes it.
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    StartWith({SourcePage::kGroundPlaneOnly});
    GoTo(CalPage::kGroundPlane);
    SetFloor(kTrueL);
    GoTo(CalPage::kSave);
    c.end();
    ASSERT_EQ(PageId(), 0);
    EXPECT_EQ(CRecordingFile::List("tempedt.bin").size(), c.kept);
  }
  unsetenv("XDG_CACHE_HOME");
}

TEST_F(CalibrationWizardTest, ACalculationThatIsCancelledOrFailsChangesNoCamera) {
  CalibrateTruly();
  const auto before = GetCalibrations();
  CaptureOneMarker();
  Press(kNext);
  Press(CalculationPage::kStart);
  EXPECT_FALSE(CanPress(kBack) || CanPress(kExit));
  Press(CalculationPage::kCancel);
  // Cancelling takes effect when the calculation has noticed it, so Start stays off for a while.
  // That the user cancelled isn't reported as a failure.
  EXPECT_FALSE(CanPress(CalculationPage::kStart));
  ASSERT_TRUE(WorkUntil([&] { return CanPress(CalculationPage::kStart); }));
  EXPECT_THAT(prompt_.told, IsEmpty());

  covered_camera_ = 1;
  Press(kBack);
  Press(CapturePage::kStartCapture);
  Wave(200);
  Press(CapturePage::kStartCapture);
  Press(kNext);
  Calculate();
  EXPECT_THAT(std::exchange(prompt_.told, {}), ElementsAre(HasSubstr("\n\nCamera 2: too few")));
  covered_camera_ = -1;

  const RigPoints wand = {{-0.25, 1, 0}, {-0.075, 1, 0}, {0.25, 1, 0}};
  // Sights that don't move: a single marker, an L, and a wand of three markers. The last has its
  // middle marker 0.175 of 0.5 m from one end, which is the share 0.35 of the real wand, so it
  // alone is recognised and the message names the tool for it.
  const std::pair<RigPoints, bool> kUselessSights[] = {
      {{{0, 1, 0}}, false}, {kTrueL, false}, {wand, true}};
  for (const auto& [markers, names_the_tool] : kUselessSights) {
    Press(kBack);
    Press(CapturePage::kStartCapture);
    for (int i = 0; i < 50; ++i) Show(markers);
    Press(CapturePage::kStartCapture);
    Press(kNext);
    Calculate();
    ASSERT_THAT(prompt_.told, ElementsAre(HasSubstr("Calibration has failed.")));
    EXPECT_EQ(std::exchange(prompt_.told, {})[0].ends_with("--calibrate --wand"), names_the_tool);
    EXPECT_FALSE(CanPress(kNext));
  }
  EXPECT_TRUE(GetCalibrations() == before);
}

TEST_F(CalibrationWizardTest, AfterACameraWasMovedItAsksForAnotherWave) {
  StartCapture();
  Wave(300);  // most of them: a result that fits how the camera stands at the end is a good one
  RigCamera& touched = rig_.cameras[2];
  // Turns the camera sideways by about 0.05 rad, not quite 3 degrees, and rebuilds the right
  // vector so that it stays perpendicular. With 300 frames before and 100 after, no single pose
  // fits the whole take.
  touched.forward = (touched.forward + touched.right * 0.05).Unit();
  touched.right = touched.up.Cross(touched.forward).Unit();
  Wave(100);
  Press(CapturePage::kStartCapture);
  Press(kNext);
  Calculate();
  EXPECT_THAT(
      prompt_.told,
      ElementsAre(testing::AllOf(
          testing::StartsWith("Calibration has failed.\n\nTry increasing the \"Data Points\""),
          HasSubstr("\n\nCamera 3: moved"), HasSubstr("only another capture helps"))));
}

TEST_F(CalibrationWizardTest, TheDataSourceStaysUntilItsChoicesWillDo) {
  std::ofstream(folder_ / "cut.pt2") << "no take";
  StartWith({});
  Press(kNext);
  EXPECT_THAT(std::exchange(prompt_.told, {}), ElementsAre("Please select a valid wand size"));
  Press(SourcePage::kRecordedData);
  // No name, an extension in capitals, a missing file and one that is no take. Each is refused
  // with a message that contains the name, and the page stays.
  for (const std::string name : {"", "take.PT2", "missing.pt2", "cut.pt2"}) {
    Find<QLineEdit>(SourcePage::kFile)->clear();
    EnterInto(Find(SourcePage::kFile), name.empty() ? "" : ToQt(folder_ / name));
    Press(kNext);
    EXPECT_THAT(std::exchange(prompt_.told, {}), ElementsAre(HasSubstr(name)));
  }
  ASSERT_EQ(PageId(), CalPage::kDataSource);

  Press(SourcePage::kGroundPlaneOnly);
  auto* const list = Find<QTreeWidget>(SourcePage::kCameraList);
  // Two cameras remain. That is too few for one marker, so Next goes off, but enough for three.
  for (const int row : {0, 1}) list->topLevelItem(row)->setCheckState(0, Qt::Unchecked);
  Press(SourcePage::kOneMarkerWand);
  EXPECT_FALSE(CanPress(kNext));
  Press(SourcePage::kThreeMarkerWand);
  Press(kNext);
  EXPECT_EQ(DocGetCameraCount(), 2);
  Press(kBack);
  list->topLevelItem(0)->setCheckState(0, Qt::Checked);
  Press(kNext);
  EXPECT_EQ(DocGetCameraCount(), 3);

  Press(kBack);
  devices_.push_back(std::make_unique<MarkerDevice>(2000));
  // The fifth device gets ID 1, which the first one has as well.
  devices_.back()->GetCamera().SetCameraID(1);
  ASSERT_TRUE(WorkUntil([&] { return list->topLevelItemCount() == kCameras + 1; }));
  for (int row = 0; row <= kCameras; ++row) list->topLevelItem(row)->setCheckState(0, Qt::Checked);
  Press(kNext);  // answered with No
  EXPECT_THAT(prompt_.asked, ElementsAre(HasSubstr("Cameras are not synchronized.")));
  prompt_.answers = {Answer::kYes};
  GoTo(CalPage::kSave);
  Press(kFinish);
  // No camera was calibrated on the way, so Finish has nothing to write. It says so and doesn't
  // even ask for a file name.
  EXPECT_THAT(prompt_.told, ElementsAre(HasSubstr("No camera has a calibration")));
  EXPECT_THAT(prompt_.file_requests, IsEmpty());
}

TEST_F(CalibrationWizardTest, ThePreviewSetsTheCamerasUpAndExitPutsThemBack) {
  ConnectCameras();
  SetCameraThreshold(-1, 170);
  main_->ShowChanges();
  StartWith({SourcePage::kOneMarkerWand});
  Press(kNext);
  Press(CCalWizCaptureVolumeDlg::kFacial);
  Press(kNext);
  EXPECT_TRUE(CamerasRunning);
  EXPECT_EQ(ExpectedObjectCount, 1);
  EXPECT_EQ(GetCommonCameraSettings().intensity, 7);
  EXPECT_EQ(GetCommonCameraSettings().video_type, 4);
  EnterInto(Find(CLMCamParamPageDlg::kThresholdNumber), "99");
  Press(kNext);

  Press(CapturePage::kStartCapture);
  EXPECT_EQ(Text(CapturePage::kStatus), "Waiting");
  EXPECT_FALSE(CanPress(kNext) || CanPress(kBack) || CanPress(kExit));
  // The same button that started the countdown calls it off. While it runs, the wizard can be
  // neither left nor moved to another page.
  Press(CapturePage::kStartCapture);
  EXPECT_EQ(Text(CapturePage::kStatus), "Ready");

  ExitWizard();
  EXPECT_EQ(GetCommonCameraSettings().threshold, 170);
  // The main window's own camera page must show the restored value too, and not the 99 entered in
  // the wizard.
  EXPECT_EQ(main_->SendMessage(HostMessage::kGetCameraPageValue, 1), 170);
}

TEST_F(CalibrationWizardTest, ThePreviewLeavesEachCameraItsOwnThreshold) {
  ConnectCameras();
  SetCameraThreshold(-1, 170);
  SetCameraThreshold(1, 150);
  auto& main_page = *dynamic_cast<CLMCamParamPageDlg*>(FindSettingsPage(SettingsPage::kCameras));
  main_page.GetValues().ChooseCamera(1);
  main_page.UpdatePage(false);
  StartWith({SourcePage::kOneMarkerWand});
  GoTo(CalPage::kPreview);
  // Reads one setting of each physical camera through the same values that a settings page shows,
  // chosen by a pointer to the member.
  const auto get = [](int CameraSettings::*value) {
    std::vector<int> values;
    for (int i = 0; const auto camera = GetPhysicalCamera(i); ++i) {
      CameraPageSettings page;
      page.ChooseCamera(i);
      page.FollowCameras();
      values.push_back(page.shown.settings.*value);
    }
    return values;
  };
  EXPECT_THAT(get(&CameraSettings::video_type), ElementsAre(4, 4, 4, 4));
  EXPECT_THAT(get(&CameraSettings::threshold), ElementsAre(170, 150, 170, 170));

  auto* const cameras = Find<QComboBox>(CLMCamParamPageDlg::kCameraChoice);
  // Entry 3 of the list is the camera at index 2, as the result shows: just the third value
  // becomes 240. Going back and forth sets the preview up again and must not undo that.
  cameras->setCurrentIndex(3);
  Q_EMIT cameras->activated(3);
  EnterInto(Find(CLMCamParamPageDlg::kThresholdNumber), "240");
  Press(kBack);
  Press(kNext);
  EXPECT_THAT(get(&CameraSettings::threshold), ElementsAre(170, 150, 240, 170));

  ExitWizard();
  EXPECT_THAT(get(&CameraSettings::threshold), ElementsAre(170, 150, 170, 170));
  // The main window's page catches up through the event loop. It was showing the camera at index
  // 1, so it must display 150 and not the common 170.
  QApplication::processEvents();
  EXPECT_EQ(main_page.GetValue(CLMCamParamPageDlg::Value::kThreshold), 150) << "of its camera";
}

TEST_F(CalibrationWizardTest, ExitGivesTheCamerasInUseBackAlsoToTheProjectsFile) {
  CalibrateTruly();
  const std::string project = folder_ / "project.mcp";
  const std::string calibration = folder_ / "untitled.cal";
  document_->SaveFile(project);
  const std::string before = ContentOf(calibration), settings = ContentOf(project);
  StartWith({SourcePage::kGroundPlaneOnly});
  for (const int row : {0, 1}) {
    Find<QTreeWidget>(SourcePage::kCameraList)->topLevelItem(row)->setCheckState(0, Qt::Unchecked);
  }
  GoTo(CalPage::kPreview);
  EXPECT_EQ(DocGetCameraCount(), 2);
  constexpr BlockingRectangle kMask{10, 20, 60, 80};
  BlockVisiblePoints(-1, &kMask, {});
  // Two cameras are left out and a mask is set, but a project saved at this point gets the state
  // from before the wizard. The files must stay the same to the byte.
  document_->SaveFile(project);
  EXPECT_TRUE(ContentOf(calibration) == before) << "nobody has finished yet";
  EXPECT_TRUE(ContentOf(project) == settings);
  ExitWizard();
  EXPECT_EQ(DocGetCameraCount(), kCameras);
  document_->SaveFile(project);
  EXPECT_TRUE(ContentOf(calibration) == before);
  // Saving again reuses the calibration file and doesn't put a second one beside it.
  EXPECT_FALSE(std::filesystem::exists(folder_ / "untitled(1).cal"));
}

// They get the project's masks only while the wizard uses them.
TEST_F(CalibrationWizardTest, ExitKeepsTheMasksOfCamerasThatTheWizardTookIn) {
  constexpr BlockingRectangle kMask{100, 20, 160, 80};
  const std::string project = folder_ / "masked.mcp";
  ConnectCameras();
  BlockVisiblePoints(-1, &kMask, {});
  document_->SaveFile(project);
  ASSERT_TRUE(document_->OnOpenDocument(project));
  StartWith({SourcePage::kOneMarkerWand});
  GoTo(CalPage::kPreview);
  ExitWizard();
  // The cameras are connected anew after the wizard has let them go. Each must then have exactly
  // the one mask, neither lost nor doubled.
  ConnectCameras();
  main_->ShowChanges();
  for (int i = 0; i < kCameras; ++i) {
    EXPECT_THAT(DocGetCamera(i)->blocking_rectangles, ElementsAre(kMask));
  }
}

TEST_F(CalibrationWizardTest, AProjectThatIsSavedMeanwhileHasTheCalibrationFromBefore) {
  CalibrateTruly();
  StartWith({SourcePage::kGroundPlaneOnly});
  document_->SaveFile(folder_ / "project.mcp");
  const std::string saved = ContentOf(folder_ / "untitled.cal");
  ExitWizard();
  // A run that was given up counts as no change, so the document has nothing to save, and saving
  // it anyway writes the same calibration.
  EXPECT_FALSE(document_->IsModified());
  document_->SaveFile(folder_ / "project.mcp");
  EXPECT_TRUE(!saved.empty() && ContentOf(folder_ / "untitled.cal") == saved);
}

TEST_F(CalibrationWizardTest, ExitPutsBackTheMarkerSettingsOfACameraThatShowsImages) {
  CalibrateTruly();
  SetCameraThreshold(-1, 170);
  SetCameraIntensity(-1, 9);
  auto& camera = static_cast<CLumoraCam&>(*DocGetCamera(0));
  for (const AppMode mode : {AppMode::kCapture, AppMode::kEdit}) {
    SCOPED_TRACE(static_cast<int>(mode));
    // Taken before image mode begins, as the threshold and intensity set after that belong to the
    // images. The marker values must return when image mode ends, though the wizard came and went
    // in between.
    const CameraSettings before = camera.GetSettings();
    SetCameraImageMode(0, true);
    camera.SetThreshold(100);
    camera.SetIntensity(3);
    SetAppMode(mode);
    StartWith({SourcePage::kGroundPlaneOnly});
    GoTo(CalPage::kPreview);
    ExitWizard();
    SetAppMode(AppMode::kCapture);
    SetCameraImageMode(0, false);
    EXPECT_EQ(camera.GetSettings().threshold, before.threshold);
    EXPECT_EQ(camera.GetSettings().intensity, before.intensity);
    EXPECT_EQ(camera.GetSettings().exposure, before.exposure);
  }
}

TEST_F(CalibrationWizardTest, CamerasThatWerentPartOfANewFloorStillFitTheOthers) {
  rig_.noise = 0;
  CalibrateTruly();
  StartWith({SourcePage::kGroundPlaneOnly});
  Untick(0);
  GoTo(CalPage::kGroundPlane);
  RigPoints markers = kTrueL;
  // The L lies 0.3 m further along x than the true one, so the new origin does too and each
  // camera's x becomes 0.3 smaller. Adding it again must give the rig's positions, also for camera
  // 0, which was left out but has to move along with the others.
  for (RigPoint& marker : markers) marker.x += 0.3;
  SetFloor(markers);
  GoTo(CalPage::kSave);
  Press(CCalWizSaveDlg::kSaveResult);
  Press(kFinish);
  ConnectCameras();
  for (int i = 0; i < kCameras; ++i) {
    const auto camera = DocFindCamera(WandRig::kFirstSerial + i, true);
    const CVector3 place = camera->position + CVector3{0.3F, 0, 0};
    EXPECT_TRUE(camera->calibrated) << i;
    EXPECT_LT(Distance(place, ToVector(rig_.cameras[i].position)), 0.01F) << i;
  }
}

TEST_F(CalibrationWizardTest, ACountdownThatEndsWhileTheMainWindowsTakeIsSavedWaitsForThat) {
  StartWith({SourcePage::kOneMarkerWand});
  GoTo(CalPage::kWandCapture);
  EnterInto(Find(CapturePage::kStartDelay), "2");
  ASSERT_TRUE(SetRecordingState(true));
  Wave(5);
  // Makes saving last 300 ms. The recording ends after about 1.75 s, so it is still being saved at
  // 2.05 s, while the countdown runs out at 2 s.
  const SlowDisk disk({}, [] { std::this_thread::sleep_for(std::chrono::milliseconds(300)); });
  Press(CapturePage::kStartCapture);
  const auto begin = std::chrono::steady_clock::now();
  while (std::chrono::steady_clock::now() - begin < std::chrono::milliseconds(1750)) {
    Wave(1);
    // The countdown needs the event loop, and the recording needs frames, so both go on until the
    // recording is stopped.
    QApplication::processEvents();
  }
  SetRecordingState(false);
  // The second take is the wizard's. It can begin only when the main window's has been saved, and
  // the user doesn't have to press again.
  EXPECT_TRUE(WorkUntil([] { return DocGet2DTakeCount() == 2; }));
}

}  // namespace
