/*
 * Feeds the engine frame groups from simulated cameras and checks what it keeps, reports and
 * refuses while wanding. A rig produces the groups; a test bends them through two hooks, retouch
 * for the images and tamper for the finished frames, or changes the devices and settings directly.
 * It then runs a number of groups and reads back the engine's state, flags, samples and display.
 * Most expected numbers follow from the frame counter, which starts at 1 and also sets the height
 * of the painted wand.
 */
#include <gmock/gmock.h>

#include <string>

#include "workstation/calibration-modules/testing/live_rig.h"
#include "workstation/calibration-modules/wand/wand_status.h"

namespace {

using IntakeSettings = CWandCalibrationSettings;
// Serial of the camera in slot 0; the others follow it, so slot 9 has this plus 9.
constexpr int kIntakeSerial = WandRig::kFirstSerial;

// Cameras whose images the test paints itself: all see a wand that jumps about, unless it says
// otherwise. Every group is examined.
struct PaintedWanding : RigWanding {
  // The hook captures this, so an object must stay where it was built. Each instant shows three
  // markers on one row, at 0, 0.35 and 1 of the span from end B. The row moves down a pixel per
  // frame: frame 3 is drawn at y = 103, with x = 300, 335 and 400.
  explicit PaintedWanding(int cameras) : RigWanding(WandRig::Ring(cameras, 1)) {
    Set(&IntakeSettings::samplingSpeed, 100);
    Set(&IntakeSettings::stationaryMarkers, 0);
    live.retouch = [this](C2DPointSetArray& instant) {
      for (int slot = 0; slot < instant.GetCount(); ++slot) {
        auto set = std::make_unique<CS2DPointSet>();
        set->frame_id = live.frame;
        const auto y = static_cast<float>(100 + live.frame % 600);
        if (sees(slot)) {
          for (const float share : {0.0F, 0.35F, 1.0F}) {
            set->points.push_back({0, left + share * span, y, 20});
          }
        }
        instant.SetAt(slot, std::move(set));
      }
    };
  }

  std::function<bool(int slot)> sees = [](int) { return true; };
  float left = 300;  // end B, pixels
  float span = 100;
};

// Each case spoils a good rig of four cameras in one way. The 400 groups outlast the 200 allowed
// for settling, and the solver is started even where wanding has already failed, so errors of both
// stages end in the same checks.
TEST(WandIntake, BadWandingsEndWithTheirText) {
  const struct {
    const char* name;
    std::function<void(RigWanding&)> spoil;
    const char* text;
  } cases[] = {
      {"unequal frame IDs",
       [](RigWanding& w) { w.live.tamper = [](auto& frames) { frames[2]->SetFrameID(-5); }; },
       "Hardware camera synchronization required.  Ensure all cameras are synchronized and "
       "active."},
      {"one number twice", [](RigWanding& w) { w.live.devices[3]->SetCameraID(1); },
       "All cameras must have a unique identifier.  Ensure all cameras are synchronized and have a "
       "unique identifier."},
      {"a late camera",
       [](RigWanding& w) {
         // The fourth camera appears at frame 300, when the settling period is over and the lists
         // are no longer begun anew.
         w.live.tamper = [&w](auto& frames) { frames.resize(w.live.frame < 300 ? 3 : 4); };
       },
       "Hardware camera synchronization required.  Ensure all cameras are synchronized and "
       "active."},
      {"a camera bar", [](RigWanding& w) { w.live.devices[1]->is_bar = true; },
       "TBar devices are pre-calibrated.  Calibration is performed at the factory and "
       "recalibration "
       "is not permitted."},
      {"a number that changes",
       [](RigWanding& w) {
         // The cameras must be admitted under their first numbers before a change can be noticed.
         w.Wand(6);
         w.live.devices[0]->SetCameraID(9);
       },
       "Camera identifier changed during wanding process.  Ensure all cameras are properly "
       "synchronized."},
      {"two sets of cameras",
       [](RigWanding& w) {
         w.live.retouch = [&w](C2DPointSetArray& instant) {
           // Slots 0 and 1 lose their image for frames 0 to 99, slots 2 and 3 for the next
           // hundred, and so on. No group is seen by both halves, so nothing links them.
           for (const int slot : {0, 1}) instant.SetAt(slot + w.live.frame / 100 % 2 * 2, nullptr);
         };
       },
       "Unable to find camera overlap hierarchy."},
      {"one camera", [](RigWanding& w) { w.live.tamper = [](auto& frames) { frames.resize(1); }; },
       "Insufficient data for calculation."},
      {"no frames", [](RigWanding& w) { w.Set(&IntakeSettings::frameChannel, 1); },
       "No cameras to calibrate."},
      {"fewer groups than the quality needs",
       [](RigWanding& w) {
         // The highest quality is asked for while the sample lists are limited to 60.
         w.Set(&IntakeSettings::level, IntakeSettings::kVeryHigh);
         w.Set(&IntakeSettings::maxSamples, 60);
       },
       "Insufficient data for calculation.  Ensure all cameras receive sufficient wanding data."},
  };
  for (const auto& [name, spoil, text] : cases) {
    SCOPED_TRACE(name);
    RigWanding wanding(WandRig::Ring(4, 1));
    spoil(wanding);
    wanding.Wand(400);
    wanding.SolveFor(1);
    EXPECT_STREQ(wanding.engine.StateName(), "Calibration Error");
    EXPECT_EQ(wanding.engine.ErrorText(), text);
    EXPECT_FALSE(wanding.engine.GetDisplay().HasSolution());
  }
}

// Up to frame 30 the groups grow from one to three cameras, and each newcomer restarts the lists.
// The full set begins at frame 31, which leaves 220 groups up to 250. Frames 251 to 399 and 450 to
// 599 are out of step; 400 to 449 add 50 and frame 600 adds one. The two bad runs have 149 and 150
// groups, together more than 200, so the test passes only if the good groups between them clear
// the count.
TEST(WandIntake, OutlastsTheStartOfItsCamerasAndAPassingSlip) {
  PaintedWanding wanding(4);
  wanding.live.tamper = [&](LiveRig::Frames& frames) {
    const int frame = wanding.live.frame;
    if (frame <= 30) frames.resize(1 + frame / 11);
    if (frame > 250 && frame % 200 >= 50) frames[2]->SetFrameID(-5);
  };
  wanding.Wand(600);
  EXPECT_STREQ(wanding.engine.StateName(), "Wanding");
  for (int slot = 0; slot < 4; ++slot) EXPECT_EQ(wanding.CountFound(slot), 220 + 50 + 1) << slot;
}

// Slot 3 takes over number 3 after the loss. That would end the wanding with a changed identifier
// if no camera were disconnected. The remaining three still find the wand, so slot 3 collects as
// much in the second 60 groups as in the first.
TEST(WandIntake, GoesOnWithoutACameraThatIsLost) {
  PaintedWanding wanding(4);
  wanding.Wand(60);
  wanding.live.devices[2]->SetState(eCameraState::kDisconnected);
  wanding.live.devices[3]->SetCameraID(3);  // as the library numbers it then
  wanding.live.tamper = [](LiveRig::Frames& frames) { frames.erase(frames.begin() + 2); };
  const int before = wanding.CountFound(3);
  wanding.Wand(60);
  EXPECT_STREQ(wanding.engine.StateName(), "Wanding");
  EXPECT_EQ(wanding.CountFound(3), 2 * before);
}

// Only 12 of the 19 groups are counted, since the 7 during the pause are dropped before the
// counter. At speed 80 every third is taken, and the samples come back newest first. Speeds of -70
// and 110 are expected to act like 0 and 100.
TEST(WandIntake, ExaminesEverySoManythGroupAndNoneWhilePaused) {
  for (const auto& [speed, groups] : std::vector<std::pair<int, std::vector<int>>>{
           {80, {12, 9, 6, 3}}, {0, {11}}, {-70, {11}}, {110, {12, 11, 10, 9}}}) {
    PaintedWanding wanding(2);
    wanding.Set(&IntakeSettings::samplingSpeed, speed);
    wanding.Wand(5);
    wanding.engine.ToggleWanding();
    wanding.Wand(7);
    wanding.engine.ToggleWanding();
    wanding.Wand(7);
    std::vector<int> taken;
    for (const WandObservation& sample : wanding.engine.GetRecentWandSamples(kIntakeSerial, 4)) {
      taken.push_back(sample.groupIndex);
    }
    EXPECT_EQ(taken, groups) << speed;
  }
}

// One finder in ten cameras is too few, two are enough. The last camera gets an entry as well,
// although it saw nothing, because an accepted group is stored for all.
TEST(WandIntake, AGroupCountsWhenEnoughCamerasSeeTheWand) {
  PaintedWanding wanding(10);
  wanding.sees = [](int slot) { return slot < 1; };
  wanding.Wand(1);
  EXPECT_EQ(wanding.engine.GetSampleCount(kIntakeSerial), 0);
  wanding.sees = [](int slot) { return slot < 2; };
  wanding.Wand(1);
  EXPECT_EQ(wanding.engine.GetSampleCount(kIntakeSerial), 1);
  EXPECT_EQ(wanding.engine.GetSampleCount(kIntakeSerial + 9), 1);
}

// The cases stand in pairs on either side of a limit: end B at x = 16 fails and at 17 passes, a
// span of 27 pixels fails and 29 passes. A left of 716 puts end A at 816, which fails too. The 400
// pixel wand is too near for a minimum distance of 1100 but not for 800.
TEST(WandIntake, LeavesOutWandsAtTheBorderTooSmallOrTooNear) {
  const struct {
    float left, span;
    int min_distance, found;
  } cases[] = {{16, 100, 300, 0}, {17, 100, 300, 1},   {716, 100, 300, 0}, {300, 27, 300, 0},
               {300, 29, 300, 1}, {216, 400, 1100, 0}, {216, 400, 800, 1}};
  for (const auto& [left, span, min_distance, found] : cases) {
    PaintedWanding wanding(2);
    wanding.left = left;
    wanding.span = span;
    wanding.Set(&IntakeSettings::minCameraDistance, min_distance);
    wanding.Wand(1);
    EXPECT_EQ(wanding.CountFound(0), found) << left << " " << span << " " << min_distance;
  }
}

// The first camera has no frame in groups 2 and 4, yet its list is as long as the others'. Index
// -1 asks for the newest sample: group 4 for the second camera, nothing for the first. Points are
// returned in the order end A, middle, end B.
TEST(WandIntake, GivesItsSamplesBackAndKeepsMissingFramesInStep) {
  PaintedWanding wanding(3);
  wanding.live.tamper = [&](LiveRig::Frames& frames) {
    if (wanding.live.frame % 2 == 0) frames.erase(frames.begin());
  };
  wanding.Wand(4);
  const CWandCalibrationEngine& engine = wanding.engine;
  EXPECT_EQ(engine.GetSampleCount(kIntakeSerial), 4);
  EXPECT_EQ(engine.GetWandSample(kIntakeSerial, 1)->groupIndex, 3);
  EXPECT_FALSE(engine.GetWandSample(kIntakeSerial, 2));
  EXPECT_FALSE(engine.GetWandSample(kIntakeSerial, -1));
  EXPECT_EQ(engine.GetWandSample(kIntakeSerial + 1, -1)->groupIndex, 4);
  EXPECT_FALSE(engine.GetWandSample(77, 0));
  EXPECT_EQ(engine.GetWandSampleOfGroup(kIntakeSerial, 3),
            (WandImagePoints{400, 103, 335, 103, 300, 103}));
  EXPECT_FALSE(engine.GetWandSampleOfGroup(kIntakeSerial, 2));
  EXPECT_TRUE(engine.GetRecentWandSamples(kIntakeSerial, 0).empty());
}

// Setting the counter back repeats the same 20 frames, which are recognised as stored. The next
// group is number 21 and counts again.
TEST(WandIntake, ATakeThatIsPlayedAgainAddsNothing) {
  PaintedWanding wanding(2);
  wanding.Wand(20);
  wanding.live.frame = 0;
  wanding.Wand(20);
  EXPECT_EQ(wanding.CountFound(0), 20);
  wanding.Wand(1);
  EXPECT_EQ(wanding.CountFound(0), 21);
}

// The second camera sees the wand only for the first few groups and so holds the grade down. The
// grade stays at its starting value until the clock has moved on by more than a second; two
// further groups then refresh both cameras' counts, as one camera is shown per group.
TEST(WandIntake, TheLeastCoveredCameraGivesTheGradeOnceASecond) {
  for (const auto& [found, grade] :
       {std::pair{0, -2}, {1, -1}, {99, -1}, {100, 0}, {399, 2}, {400, 3}, {520, 3}}) {
    PaintedWanding wanding(2);
    wanding.sees = [&](int slot) { return slot == 0 || wanding.live.frame <= found; };
    wanding.Wand(found + 2);
    EXPECT_EQ(wanding.engine.GetDisplay().grade, kGradeBeginWanding);
    wanding.clock->skipped = 1.1;
    wanding.Wand(2);
    const CWandDisplayStore display = wanding.engine.GetDisplay();
    EXPECT_EQ(display.grade, grade) << found;
    EXPECT_EQ(display.cameras.at(1).sampleCount, found);
  }
}

// Number 7 moves the first device behind the second, so display order differs from slot order.
TEST(WandIntake, ShowsCamerasByTheirNumbersWithTheSpreadOfTheWand) {
  PaintedWanding wanding(2);
  wanding.live.devices[0]->SetCameraID(7);
  wanding.live.step = 100;
  wanding.Wand(3);  // The third refreshes the first camera, which has seen y = 200, 300 and 400.
  const CWandDisplayStore display = wanding.engine.GetDisplay();
  EXPECT_EQ(display.cameras.at(0).serial, kIntakeSerial + 1);
  EXPECT_EQ(display.cameras.at(1).cameraId, 7);
  EXPECT_NEAR(display.cameras[0].coverage, (100 + 12 * 10) / 832.0, 1e-6);
}

// The two refused groups leave no samples behind, hence a count of 1 after the third.
TEST(WandIntake, RefusesOtherVideoModesUntilTheOperatorKnows) {
  PaintedWanding wanding(2);
  wanding.live.devices[1]->SetVideoType(eVideoMode::kObject);
  wanding.Wand(2);
  EXPECT_TRUE(wanding.engine.refused);
  EXPECT_EQ(wanding.engine.requestedVideoMode, eVideoMode::kPrecision);
  wanding.engine.modeCheckDone = true;
  wanding.Wand(1);
  EXPECT_EQ(wanding.CountFound(0), 1);
}

TEST(WandIntake, NoticesOneMarkerInPlaceOfThree) {
  RigWanding wanding(WandRig::Ring(4, 1));
  wanding.Wand(30);
  EXPECT_FALSE(wanding.engine.mostCamerasSeeOneObject);
  wanding.live.rig.marker_shares = {0.5};
  wanding.Wand(3);
  EXPECT_TRUE(wanding.engine.mostCamerasSeeOneObject);

  // A lone camera that sees the whole wand must not raise the flag, although half of one rounds
  // down to 0.
  RigWanding alone(WandRig::Ring(1, 1));
  alone.Wand(30);
  EXPECT_FALSE(alone.engine.mostCamerasSeeOneObject);
}

// The first 100 groups lie within the settling period, and by 300 it is over. With the middle
// marker at 0.45 of a 0.5 m wand, its offset is 0.225 from one end and 0.275 from the other; both
// must match. The first accepted group clears the flag.
TEST(WandIntake, NoticesAWandWhoseMiddleMarkerStandsElsewhere) {
  RigWanding wanding(WandRig::Ring(4, 1));
  wanding.live.rig.marker_shares = {0, 0.45, 1};
  wanding.Wand(100);
  EXPECT_FALSE(wanding.engine.mostCamerasSeeAnotherWand) << "it may just come into view";
  wanding.Wand(200);
  EXPECT_TRUE(wanding.engine.mostCamerasSeeAnotherWand);
  EXPECT_THAT(DescribeWandStatus(wanding.engine).advice, testing::HasSubstr("measurements"));
  for (const double offset : {0.225, 0.275}) {  // measured from either end
    const int found = wanding.CountFound(0);
    wanding.settings.Assign({.wandType = IntakeSettings::kCustomWand, .wandCenterOffset = offset});
    wanding.Wand(10);
    EXPECT_GT(wanding.CountFound(0), found);
    EXPECT_FALSE(wanding.engine.mostCamerasSeeAnotherWand);
  }
}

// The lamp is a fourth object in the first group, and one camera with more than three is enough
// for the warning.
TEST(WandIntake, ALampIsWarnedOfButDoesNotKeepItsCameraFromCollecting) {
  for (const int blocks : {1, 0}) {
    RigWanding wanding(WandRig::Ring(4, 1));
    wanding.Set(&IntakeSettings::stationaryMarkers, blocks);
    wanding.live.retouch = [&](C2DPointSetArray& instant) {
      auto set = std::make_unique<CS2DPointSet>(*instant.GetAt(0));
      set->points.insert(set->points.begin(), {0, 100, 60, 30});
      instant.SetAt(0, std::move(set));
    };
    wanding.Wand(300);
    EXPECT_TRUE(wanding.engine.manyObjectsAtStart);
    EXPECT_GT(wanding.CountFound(0), 70) << blocks;
  }
}

TEST(WandIntake, FindsTheWandBesideMovingReflectionsUnlessItCouldBeTwo) {
  const struct {
    const char* name;
    std::vector<s2DPoint> others;
    int found;
  } cases[] = {{"one", {{0, 500, 60}}, 20},
               {"several", {{0, 500, 60}, {0, 90, 300}, {0, 700, 90}, {0, 620, 500}}, 20},
               {"a second wand", {{0, 500, 60}, {0, 535, 60}, {0, 600, 60}}, 0}};
  for (const auto& [name, others, found] : cases) {
    PaintedWanding wanding(2);
    // The painting hook is copied into the new one before it is replaced. The extra points shift
    // by up to 28 pixels so that they don't stand still, and they go in front of the wand's own
    // markers.
    wanding.live.retouch = [&, paint = wanding.live.retouch](C2DPointSetArray& instant) {
      paint(instant);
      auto set = std::make_unique<CS2DPointSet>(*instant.GetAt(0));
      for (s2DPoint other : others) {
        other.x += static_cast<float>(7 * (wanding.live.frame % 5));
        other.area = 20;
        set->points.insert(set->points.begin(), other);
      }
      instant.SetAt(0, std::move(set));
    };
    wanding.Wand(20);
    EXPECT_EQ(wanding.CountFound(0), found) << name;
    EXPECT_EQ(wanding.CountFound(1), 20) << name;
  }
}

// Nine groups leave a single reference per device, which the engine gives up when it is destroyed.
TEST(WandIntake, HoldsItsCamerasUntilItEnds) {
  LiveRig live(WandRig::Ring(2, 1));
  SharedWandSettings settings;
  {
    CWandCalibrationEngine engine(settings);
    live.Wand(engine, 9);
    EXPECT_EQ(live.devices[0]->RefCount(), 1);
  }
  EXPECT_EQ(live.devices[0]->RefCount(), 0);
}

}  // namespace
