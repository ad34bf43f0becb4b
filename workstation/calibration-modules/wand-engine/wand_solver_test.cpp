/*
 * Runs the whole solver on simulated wandings and checks the outcome against the true cameras, or
 * against the errors and advice that are due. A WandRig holds the true cameras, RigWanding waves a
 * wand before them and feeds an engine, and SolveFor lets the solver do a number of sweeps. The
 * tests then read the engine's display or error, and a further SolveFor goes on from the session
 * as it was left. The refining tests also need a CalibratedRig, made before any camera is pushed
 * and alive until the solve is over.
 */
#include <gtest/gtest.h>

#include <utility>

#include "workstation/calibration-modules/modules/module_interface.h"
#include "workstation/calibration-modules/testing/live_rig.h"
#include "workstation/calibration-modules/testing/wand_truth.h"
#include "workstation/calibration-modules/wand-engine/wand_texts.h"
#include "workstation/calibration-modules/wand/wand_status.h"

// Short solves. Where a whole one ends is the benchmark's to measure.

namespace {

using SolverSettings = CWandCalibrationSettings;

TEST(WandSolver, FindsTheTrueCamerasAlsoWhenFramesAreMissing) {
  RigWanding wanding(WandRig::Ring(8, 2));
  wanding.live.tamper = [&](LiveRig::Frames& frames) {
    const int group = wanding.live.frame / wanding.live.step;
    // From group 2 on, every group but each fifth loses a frame: group 2 loses number 6, group 3
    // loses 9 % 8 = 1, group 4 loses 4, and group 5 stays whole. As 3 and 8 have no common factor,
    // every camera gets its turn. The index counts on eight frames being there.
    if (group > 1 && group % 5 != 0) frames.erase(frames.begin() + group * 3 % 8);
  };
  wanding.WandThoroughly();
  wanding.SolveFor(250);

  wanding.engine.ComputeWandingQuality();
  const CWandDisplayStore result = wanding.engine.GetDisplay();
  EXPECT_TRUE(result.IsReadyToApply()) << result.meanError << " " << result.meanWandErrorMm;
  const WandTruthErrors errors = CompareWithTruth(wanding.live.rig, result);
  EXPECT_LT(errors.fresh_points, 3);
  EXPECT_LT(errors.worst_centre, 85);
  EXPECT_NEAR(errors.scale, 1, 0.002);
  EXPECT_NEAR(result.cameras[0].focalLengthX, wanding.live.rig.cameras[0].fx * 0.0074, 0.08);
  EXPECT_GT(result.markers.size(), 290U);
  // A tenth of a pixel is 0.6 mm at that distance.
  EXPECT_NEAR(result.wandingQuality.mean, 0.002, 0.0015);
  EXPECT_EQ(result.wandingQuality.suggestedResidual, 0.01);
}

TEST(WandSolver, PosesEveryCameraOfACorridorInTheInitialPhase) {
  for (const unsigned seed : {1, 2, 3}) {
    RigWanding wanding(WandRig::Corridor(10, seed));
    wanding.WandThoroughly(600);
    // The premise is checked first: in no group may two of the cameras 0, 4 and 9 have a sample.
    // The two ends can then be related to each other only through the cameras between them.
    for (int group = 1; group <= 600; ++group) {
      int finders = 0;
      for (const int slot : {0, 4, 9}) {
        finders += wanding.engine.GetWandSampleOfGroup(WandRig::kFirstSerial + slot, group) ? 1 : 0;
      }
      ASSERT_LE(finders, 1) << "the ends are to be far from the middle";
    }
    wanding.SolveFor(1);  // A sweep publishes what it begins with.
    EXPECT_LT(CompareWithTruth(wanding.live.rig, wanding.engine.GetDisplay()).worst_centre, 1)
        << seed;
  }
}

// What one camera tells of a wand's distance is decimetres off there.
TEST(WandSolver, PosesEveryCameraOfAHallInTheInitialPhase) {
  for (const int cameras : {8, 16}) {
    for (const unsigned seed : {1, 2, 3, 4, 5}) {
      RigWanding wanding(WandRig::Hall(cameras, seed));
      wanding.WandThoroughly(600);
      wanding.SolveFor(1);
      EXPECT_LT(CompareWithTruth(wanding.live.rig, wanding.engine.GetDisplay()).worst_centre, 400)
          << cameras << " " << seed;
    }
  }
}

TEST(WandSolver, LensesStayTrueWhereCamerasShareViewsOnlyWithTheirNeighbours) {
  WandRig rig = WandRig::Corridor(10, 1);
  rig.noise = 0.1;
  RigWanding wanding(rig);
  wanding.WandThoroughly(900);
  wanding.SolveFor(150);
  EXPECT_LT(CompareWithTruth(wanding.live.rig, wanding.engine.GetDisplay()).worst_centre, 50);
}

TEST(WandSolver, PointsAreTrueWhereTheWandWasNotWaved) {
  const struct {
    const char* wave;
    RigPoint reach;
    double steepest;
  } cases[] = {{"only in the middle", {0.35, 0.25, 0.35}, 1.3},
               {"at one height", {1.2, 0.01, 1.2}, 0}};
  for (const auto& [wave, reach, steepest] : cases) {
    WandRig rig = WandRig::Ring(8, 2);
    // Puts the narrow reach into the rig and hands back the full one. The wand is waved within the
    // narrow one, and the full one returns to the live rig just before the comparison, which then
    // isn't confined to where the wand has been.
    const RigPoint volume = std::exchange(rig.reach, reach);
    rig.steepest = steepest;
    RigWanding wanding(rig);
    wanding.WandThoroughly();
    wanding.SolveFor(250);
    wanding.live.rig.reach = volume;
    EXPECT_LT(CompareWithTruth(wanding.live.rig, wanding.engine.GetDisplay()).fresh_points, 4)
        << wave;
  }
}

// There lenses and heights are hard to tell apart.
TEST(WandSolver, ACeilingFindsItsHeightAboveAWandAtOneHeight) {
  for (const unsigned seed : {1, 2, 3}) {
    WandRig rig = WandRig::Ceiling(8, seed);
    const RigPoint volume = std::exchange(rig.reach, {1.2, 0.01, 1.2});
    rig.steepest = 0;
    RigWanding wanding(rig);
    wanding.WandThoroughly();
    wanding.SolveFor(250);
    wanding.live.rig.reach = volume;
    const CWandDisplayStore result = wanding.engine.GetDisplay();
    const WandTruthErrors errors = CompareWithTruth(wanding.live.rig, result);
    EXPECT_LT(errors.fresh_points, 6) << seed;
    EXPECT_LT(errors.worst_centre, 120) << seed;
    EXPECT_LT(result.meanError, 0.12) << seed;
    // The solver's own estimate has to fit the true error within a factor: if that is 4, it must
    // lie between 2 and 12. It may err further towards caution than towards confidence.
    EXPECT_GT(result.pointErrorMm, errors.fresh_points / 2) << seed;
    EXPECT_LT(result.pointErrorMm, errors.fresh_points * 3) << seed;
  }
}

TEST(WandSolver, IsSureOfPointsAfterAWaveThroughTheWholeVolume) {
  for (const WandRig& rig : {WandRig::Ring(8, 1), WandRig::Ceiling(8, 1), WandRig::Ring(3, 1)}) {
    RigWanding wanding(rig);
    wanding.WandThoroughly();
    wanding.SolveFor(150);
    const double expected = wanding.engine.GetDisplay().pointErrorMm;
    EXPECT_GT(expected, 0.1) << rig.cameras.size();
    EXPECT_LT(expected, 1) << rig.cameras.size();
  }
}

TEST(WandSolver, AWandOfAnotherSizeGivesAnotherScale) {
  RigWanding wanding(WandRig::Ring(4, 1, 0));
  wanding.live.rig.noise = 0;
  wanding.Set(&SolverSettings::wandType, SolverSettings::kMediumWand);
  wanding.WandThoroughly();
  wanding.SolveFor(5);
  // The rig's wand has 500 mm and the settings say 400, so distances come out at 400 / 500 = 0.8
  // of the true ones. The pictures can't contradict that, as they look the same when the whole
  // scene shrinks.
  EXPECT_NEAR(CompareWithTruth(wanding.live.rig, wanding.engine.GetDisplay()).scale, 0.8, 0.001);
}

TEST(WandSolver, FindsTheCamerasOnceAWronglyMeasuredWandIsCorrected) {
  RigWanding wanding(WandRig::Ring(8, 2));
  wanding.WandThoroughly();
  CWandCalibrationSettings settings = wanding.settings.Get();
  settings.wandType = SolverSettings::kCustomWand;
  // The first solve has the wand's middle at 0.22, the second at 0.175. Withdrawing the solution
  // before each keeps the second from going on from cameras that were fitted to the wrong wand.
  for (const double middle : {0.22, 0.175}) {
    settings.wandCenterOffset = middle;
    wanding.settings.Assign(settings);
    wanding.engine.WithdrawSolution();
    wanding.SolveFor(100);
  }
  EXPECT_TRUE(wanding.engine.GetDisplay().IsReadyToApply());
}

TEST(WandSolver, TriesOutTheLensesOfModelsThatHaveSeveral) {
  for (WandRig rig : {WandRig::Ring(4, 1, 0), WandRig::Hall(16, 1), WandRig::Hall(16, 2)}) {
    for (const double focal : {740, 960}) {
      for (RigCamera& camera : rig.cameras) camera.fx = camera.fy = focal;
      RigWanding wanding(rig);
      for (const auto& device : wanding.live.devices) device->SetRevision(12);
      wanding.WandThoroughly();
      wanding.SolveFor(1);
      // After one sweep the display still has the lens that the sweep began with. It is the
      // nominal one chosen in the initial phase, so it can be compared exactly: 960 must lose
      // where the rig has 740, and the other way round.
      EXPECT_EQ(wanding.engine.GetDisplay().cameras[0].model.lens.fx, focal);
    }
  }
}

TEST(WandSolver, GoesOverToTheFinalPhaseWhenItStallsAndBackForAnotherQuality) {
  RigWanding wanding(WandRig::Ring(3, 3));
  wanding.WandThoroughly();
  wanding.SolveFor(100);
  ASSERT_EQ(wanding.engine.GetState(), WandState::kGlobalInitial);

  std::vector<double> costs;
  // Each sweep ends with the clock put forward by 16, so the stall that takes the solver to the
  // final phase comes after few sweeps. Only costs of the final phase are collected, and the
  // fourth ends the solve.
  wanding.clock->ends = [&](const WandSweep& sweep) {
    wanding.clock->skipped = wanding.clock->skipped + 16;
    if (sweep.state == WandState::kGlobalFinal) costs.push_back(sweep.globalCost);
    return costs.size() == 4;
  };
  RunWandSolver(wanding.engine);
  ASSERT_EQ(costs.size(), 4U);
  EXPECT_LT(costs[3], costs[0]);
  // No sweep of the final phase may make the cost worse. The factor just allows for rounding:
  // after a cost of 100 the next may be 100.0001 at most.
  for (const int i : {1, 2, 3}) EXPECT_LE(costs[i], costs[i - 1] * (1 + 1e-6));
  const size_t few = wanding.engine.GetDisplay().cameras[0].samples.size();
  EXPECT_GT(wanding.engine.GetSolveTime(), 16);

  wanding.Set(&SolverSettings::level, SolverSettings::kVeryHigh);
  wanding.SolveFor(1);
  const CWandDisplayStore result = wanding.engine.GetDisplay();
  EXPECT_EQ(result.state, WandState::kGlobalInitial);
  EXPECT_GT(result.cameras[0].samples.size(), few);
}

TEST(WandSolver, NamesTheCameraThatWasTurnedWhileTheWandWasWaved) {
  RigWanding wanding(WandRig::Ring(6, 1));
  wanding.WandThoroughly(220);
  RigCamera& touched = wanding.live.rig.cameras[3];
  // Adding 0.03 of the right axis turns the camera by about 0.03 radians, or 1.7 degrees, about
  // its up axis. Up stays perpendicular to the new forward, so right is all that has to be
  // computed again.
  touched.forward = (touched.forward + touched.right * 0.03).Unit();
  touched.right = touched.up.Cross(touched.forward);
  wanding.WandThoroughly(80);
  RunWandSolver(wanding.engine);
  EXPECT_EQ(wanding.engine.GetErrorCode(), WandError::kCameraTurned);
  EXPECT_TRUE(wanding.engine.ErrorText().starts_with("Camera 4: Moved during the wanding"));
}

TEST(WandSolver, NamesTheCameraThatWasPushedInTheLastSeconds) {
  constexpr int kGroups = 600;  // a minute
  for (const int cameras : {3, 8}) {
    for (const unsigned seed : {1, 2}) {
      // Ten groups make a second, so the push is followed by 0, 1.5, 3 or 5 seconds of waving.
      // With 0 left, no sample shows the camera in its new place, and it mustn't be blamed.
      for (const int left : {0, 15, 30, 50}) {
        RigWanding wanding(WandRig::Ring(cameras, seed));
        wanding.WandThoroughly(kGroups - left);
        RigCamera& pushed = wanding.live.rig.cameras[1];
        pushed.position = pushed.position + pushed.right * 0.03;
        wanding.WandThoroughly(left);
        wanding.SolveFor(100);
        EXPECT_EQ(wanding.engine.ErrorText().starts_with("Camera 2: Moved"), left > 0)
            << cameras << " " << seed << " " << left << " " << wanding.engine.ErrorText();
      }
    }
  }
}

// Each bit of cameras stands for one camera, the lowest for the first. The hook refers to the
// wanding's own live rig and reads the frame number when it is called, so the wanding must stay
// where it is and outlive the hook. It has to be set before the waving that it is to affect.
void MirrorWandInFloor(RigWanding& wanding, unsigned cameras) {
  wanding.live.retouch = [&live = wanding.live, cameras](C2DPointSetArray& instant) {
    live.rig.MirrorInFloor(instant, live.frame, cameras);
  };
}

TEST(WandSolver, FindsTheCamerasAboveAShinyFloor) {
  for (const WandRig& room : {WandRig::Ring(8, 1), WandRig::Hall(16, 3)}) {
    RigWanding wanding(room);
    MirrorWandInFloor(wanding, 0xAAAA);
    wanding.WandThoroughly(800);
    wanding.SolveFor(150);
    EXPECT_LT(CompareWithTruth(wanding.live.rig, wanding.engine.GetDisplay()).fresh_points, 3)
        << room.cameras.size();
  }
}

// From a ceiling they see hardly anything but the mirror image. Nobody has moved them.
TEST(WandSolver, BlamesTheReflectionsWhereTheyAreTooMany) {
  for (const unsigned seed : {6, 22}) {
    RigWanding wanding(WandRig::Ceiling(8, seed));
    // Bits 1, 3, 4 and 6 are set, which are the cameras 2, 4, 5 and 7 of the advice below. The
    // solve itself must end without an error, since a reflection isn't a camera that moved.
    MirrorWandInFloor(wanding, 0b01011010);
    wanding.WandThoroughly(600);
    wanding.SolveFor(100);
    ASSERT_EQ(wanding.engine.GetErrorCode(), WandError::kNone) << seed;
    EXPECT_TRUE(AdviseOnResult(wanding.engine.GetDisplay())
                    .starts_with("Cameras that often saw several wands: 2, 4, 5, 7."))
        << seed;
  }
}

TEST(WandSolver, KeepsToWhatTheSettingsRuleOut) {
  RigWanding wanding(WandRig::Ring(3, 1));
  wanding.Set(&SolverSettings::singleFocal, 1);
  wanding.Set(&SolverSettings::lockPrincipalPoint, 1);
  wanding.WandThoroughly();
  wanding.SolveFor(80);
  for (const CWandCameraDisplay& camera : wanding.engine.GetDisplay().cameras) {
    const WandLens& lens = camera.model.lens;
    // If the focal length were still at 776, the equality of fx and fy would prove nothing, as no
    // search would have touched them. The locked principal point keeps its exact value.
    EXPECT_NE(lens.fx, 776);
    EXPECT_EQ(lens.fx, lens.fy);
    EXPECT_EQ(lens.cx, 416);
    EXPECT_EQ(lens.k3, 0);
  }
}

// The cameras have the calibration with which they stood in the world.
class CalibratedRig : public cModuleInterface {
 public:
  // Becomes the module host that is asked for calibrations, and its end takes the host away again.
  // So only one may live at a time, and the tests declare it before the wanding to have it
  // destroyed later. It copies the cameras, so pushing those of the rig afterwards leaves the
  // calibration as it was.
  explicit CalibratedRig(const WandRig& rig) : cameras_(rig.cameras) { SetModuleHost(this); }
  ~CalibratedRig() override { SetModuleHost(nullptr); }

  bool GetCameraCalibration(Vistrel::Camera* device, Core::DistortionModel& lens,
                            std::array<double, 3>& position,
                            std::array<double, 9>& orientation) override {
    const int slot = device->Serial() - WandRig::kFirstSerial;
    if (slot < new_cameras) return false;
    const RigCamera& camera = cameras_.at(slot);
    lens = {true, camera.cx, camera.cy, camera.fx, camera.fy, camera.k1, camera.k2, camera.k3};
    const auto& [place, right, up, forward] =
        std::tie(camera.position, camera.right, camera.up, camera.forward);
    position = {place.x, place.y, place.z};
    // The matrix goes row by row, and its columns are minus right, up and minus forward, so the
    // camera looks along its negative third axis. Reversing two axes keeps it a rotation, where
    // reversing one would make it a mirror image.
    orientation = {-right.x,   up.x,     -forward.x, -right.y,  up.y,
                   -forward.y, -right.z, up.z,       -forward.z};
    return true;
  }

  int new_cameras = 0;  // the first ones, which have no calibration yet

 private:
  const std::vector<RigCamera> cameras_;
};

TEST(WandSolver, RefiningKeepsTheWorldWhicheverCamerasWerePushed) {
  // The first tuple fixes the type for the others, hence its 0.0. Three pushed cameras are 0, 2
  // and 4. In each case those that stay are the majority, with 8, 7 and 5 of eight and 2 of three.
  for (const auto& [count, pushed, distance] :
       {std::tuple(8, 0, 0.0), {8, 1, 0.3}, {8, 3, 0.02}, {3, 1, 0.2}}) {
    WandRig rig = WandRig::Ring(count, 3);
    const CalibratedRig before(rig);
    for (int i = 0; i < pushed; ++i) {
      RigCamera& camera = rig.cameras[2 * i];
      camera.position = camera.position + camera.right * distance;
    }
    RigWanding wanding(rig);
    wanding.Set(&SolverSettings::calibrationType, SolverSettings::kRefine);
    wanding.WandThoroughly();
    wanding.SolveFor(300);
    const CWandDisplayStore result = wanding.engine.GetDisplay();
    EXPECT_LT(CompareWithTruth(rig, result).in_place, 1)
        << count << " " << pushed << " " << distance;
    EXPECT_TRUE(result.IsReadyToApply()) << AdviseOnResult(result);
  }
}

TEST(WandSolver, RefiningDoubtsAWandOfAnotherSize) {
  for (const int cameras : {2, 8}) {
    const WandRig rig = WandRig::Ring(cameras, 3);
    const CalibratedRig before(rig);
    RigWanding wanding(rig);
    wanding.Set(&SolverSettings::calibrationType, SolverSettings::kRefine);
    wanding.Set(&SolverSettings::wandType, SolverSettings::kMediumWand);
    wanding.WandThoroughly();
    wanding.SolveFor(20);
    const CWandDisplayStore result = wanding.engine.GetDisplay();
    EXPECT_NE(AdviseOnResult(result).find("500 mm in place of 400"), std::string::npos) << cameras;
    EXPECT_FALSE(result.IsReadyToApply()) << cameras;
    EXPECT_EQ(result.colours[0], CoverageColour(1, kOuterShade)) << "it isn't green";
  }
}

// The finer its picture, the more pixels a camera is off that the night has turned a little.
TEST(WandSolver, RefiningAllowsForCamerasThatTurnedALittleHoweverFineTheirPicture) {
  constexpr double kTurn = 0.001;  // radians
  WandRig rig = WandRig::Ring(8, 3);
  for (RigCamera& camera : rig.cameras) camera.fx = camera.fy = 2 * camera.fx;
  const CalibratedRig before(rig);
  for (int i = 0; i < std::ssize(rig.cameras); ++i) {
    RigCamera& camera = rig.cameras[i];
    // Neighbours turn opposite ways, so no common turn of the world accounts for it. Near its
    // centre a picture shifts by about focal length times angle: with 1500 pixels, 0.001 radians
    // make 1.5 pixels.
    camera.forward = (camera.forward + camera.right * (i % 2 == 0 ? kTurn : -kTurn)).Unit();
    camera.right = camera.up.Cross(camera.forward);
  }
  RigWanding wanding(rig);
  wanding.Set(&SolverSettings::calibrationType, SolverSettings::kRefine);
  wanding.WandThoroughly();
  wanding.SolveFor(150);
  const CWandDisplayStore result = wanding.engine.GetDisplay();
  EXPECT_LT(CompareWithTruth(rig, result).in_place, 3);
  EXPECT_TRUE(result.IsReadyToApply()) << AdviseOnResult(result);
}

TEST(WandSolver, RefiningTellsWhenTooFewCamerasKnowTheWorld) {
  // Each case leaves a single camera in its place, 2 - 1 and 3 - 2. It has no second one to agree
  // with, so nothing shows which camera still stands where its calibration says.
  for (const auto& [count, pushed] : {std::pair(2, 1), {3, 2}}) {
    WandRig rig = WandRig::Ring(count, 3);
    const CalibratedRig before(rig);
    for (int i = 0; i < pushed; ++i) {
      RigCamera& camera = rig.cameras[i];
      camera.position = camera.position + camera.right * 0.05;
    }
    RigWanding wanding(rig);
    wanding.Set(&SolverSettings::calibrationType, SolverSettings::kRefine);
    wanding.WandThoroughly();
    for (const int sweeps : {60, 60}) wanding.SolveFor(sweeps);  // stopped and continued
    const CWandDisplayStore result = wanding.engine.GetDisplay();
    EXPECT_TRUE(result.isWorldLost) << count;
    EXPECT_FALSE(result.IsReadyToApply()) << count;
  }
}

TEST(WandSolver, RefiningPlacesNewCamerasInTheWorldOfTheOthers) {
  for (const int new_cameras : {1, 5}) {
    const WandRig rig = WandRig::Ring(8, 2);
    CalibratedRig before(rig);
    before.new_cameras = new_cameras;
    RigWanding wanding(rig);
    wanding.Set(&SolverSettings::calibrationType, SolverSettings::kRefine);
    wanding.WandThoroughly();
    // The second solve has to stay in the world that the first one found, although the new cameras
    // still have no calibration of their own.
    for (const int sweeps : {1, 100}) wanding.SolveFor(sweeps);  // stopped and continued
    EXPECT_TRUE(wanding.engine.GetDisplay().IsReadyToApply()) << new_cameras;
    EXPECT_LT(CompareWithTruth(rig, wanding.engine.GetDisplay()).in_place, 3) << new_cameras;
  }
}

TEST(WandSolver, RefinesTheCamerasCalibrationAlsoWhenThatIsChosenAfterTheWanding) {
  const WandRig rig = WandRig::Ring(8, 3);
  const CalibratedRig before(rig);
  RigWanding wanding(rig);
  wanding.WandThoroughly();
  wanding.Set(&SolverSettings::calibrationType, SolverSettings::kRefine);
  wanding.SolveFor(100);
  EXPECT_LT(CompareWithTruth(rig, wanding.engine.GetDisplay()).in_place, 2);
}

TEST(WandSolver, ACalibrationIsNotRatedBeforeItIsRefined) {
  WandRig rig = WandRig::Ring(12, 1);
  const CalibratedRig before(rig);
  rig.cameras[2].position = rig.cameras[2].position + rig.cameras[2].right * 0.1;
  RigWanding wanding(rig);
  wanding.Set(&SolverSettings::calibrationType, SolverSettings::kRefine);
  wanding.WandThoroughly();
  wanding.clock->ends = [](const WandSweep&) { return true; };
  wanding.engine.StartSolver();
  // Reads the status about every millisecond while the solver works in its own thread. The pushed
  // camera would give cause for advice, but as long as the calibration isn't refined the advice
  // has to stay empty.
  while (wanding.engine.IsSolverRunning()) {
    ASSERT_EQ(DescribeWandStatus(wanding.engine).advice, "");
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  EXPECT_TRUE(wanding.engine.GetDisplay().IsReadyToApply());
}

TEST(WandSolver, StoppedInItsInitialPhaseItBeginsAnew) {
  RigWanding stopped(WandRig::Ring(4, 1)), steady(WandRig::Ring(4, 1));
  stopped.WandThoroughly();
  steady.WandThoroughly();
  stopped.engine.StartSolver();
  stopped.engine.StopSolver();
  if (stopped.engine.GetState() != WandState::kInitialPosition) {
    GTEST_SKIP() << "this thread was held up until the phase was over";
  }
  stopped.SolveFor(3);
  steady.SolveFor(3);
  // Equal to the last bit, which takes the same samples and the same random draws in both.
  // Whatever was kept from the interrupted run could change the figure.
  EXPECT_EQ(stopped.engine.GetDisplay().meanError, steady.engine.GetDisplay().meanError);
}

}  // namespace
