/*
 * Records takes with a synthetic wand rig, spoils them in chosen ways and checks which are refused
 * and with what text. ComplaintAbout only constructs the calibration and so tests the collecting
 * of samples; two further tests go on to Solve and expect it to refuse the result. The sweep clock
 * is tested alone, with costs given by hand.
 */
#include "workstation/calibration-modules/wand/take_calibration.h"

#include <gmock/gmock.h>

#include "workstation/calibration-modules/testing/wand_rig.h"

namespace {

// Empty when the take is good to be solved.
std::string ComplaintAbout(const C2DTakeBody& take) {
  try {
    const WandTakeCalibration calibration(take, CWandCalibrationSettings::kLargeWand);
  } catch (const WandCalibrationError& error) {
    return error.what();
  }
  return "";
}

// Slots count from 0, so slot 2 is camera 3, and the frame at last is left alone. A camera that
// has no set at an instant stays without one.
void EditSets(C2DTakeBody& take, int slot, int first, int last,
              const std::function<void(CS2DPointSet&)>& edit) {
  for (int frame = first; frame < last; ++frame) {
    if (take.frames[frame]->GetAt(slot) == nullptr) continue;
    auto set = std::make_unique<CS2DPointSet>(*take.frames[frame]->GetAt(slot));
    edit(*set);
    take.frames[frame]->SetAt(slot, std::move(set));
  }
}

TEST(WandTake, SaysWhatIsWrongWithIt) {
  constexpr int kFrames = 450;
  // Puts a camera's frame IDs one ahead of the others. The cases below expect 20 such frames at
  // the start to be forgiven, but not a shift that lasts from frame 220 to the end.
  const auto shift_id = [](CS2DPointSet& set) { ++set.frame_id; };
  const struct {
    std::function<void(C2DTakeBody&)> change;
    const char* complaint;
  } cases[] = {
      {[](C2DTakeBody& take) {
         EditSets(take, 1, 0, kFrames, [](CS2DPointSet& set) {
           for (s2DPoint& point : set.points) point.area = 0;  // as in old takes
         });
       },
       ""},
      {[&](C2DTakeBody& take) { EditSets(take, 1, 0, 20, shift_id); }, ""},
      {[&](C2DTakeBody& take) { EditSets(take, 1, 220, kFrames, shift_id); },
       "Hardware camera sync"},
      {[](C2DTakeBody& take) { take.frames.resize(200); }, "wave the wand for longer"},
      {[](C2DTakeBody& take) { take.frames.clear(); }, "in only 0 of the 100"},
      {[](C2DTakeBody& take) {
         EditSets(take, 2, 100, kFrames, [](CS2DPointSet& set) { set.points.clear(); });
       },
       "Camera 3 (serial 1003) has found the wand in only"},
      {[](C2DTakeBody& take) {
         // All four cameras are cut to one point, so the complaint has to blame the take and not
         // the view of a single camera.
         for (const int slot : {0, 1, 2, 3}) {
           EditSets(take, slot, 0, kFrames, [](CS2DPointSet& set) { set.points.resize(1); });
         }
       },
       "one marker, not a wand of three"},
      {[](C2DTakeBody& take) {
         EditSets(take, 1, 0, kFrames, [](CS2DPointSet& set) {
           // The loop runs over a copy, because push_back may move the storage of the set being
           // extended.
           for (const s2DPoint& point : std::vector(set.points)) {
             set.points.push_back({set.GetCount() + 1, point.x, point.y + 200, point.area});
           }
         });
       },
       "it mostly saw several; cover what reflects"},
      {[](C2DTakeBody& take) { take.cameras[1].width = 800; }, "images of 800 x 832"},
  };
  for (const auto& [change, complaint] : cases) {
    // Recorded anew for each case, since the change spoils the take in place.
    C2DTakeBody take = WandRig::Ring(4, 1).Record(kFrames);
    change(take);
    const std::string text = ComplaintAbout(take);
    // Needed beside the search below, which finds an empty text in anything and so wouldn't notice
    // an unexpected complaint.
    EXPECT_EQ(text.empty(), *complaint == 0) << text;
    EXPECT_NE(text.find(complaint), std::string::npos) << text;
  }
}

TEST(WandTake, APoorResultIsRefused) {
  WandRig rig = WandRig::Ring(2, 1);
  // Without noise, the shaking is the only disturbance left to cause the refusal.
  rig.noise = 0;
  C2DTakeBody take = rig.Record(450);
  EditSets(take, 1, 0, 450, [&](CS2DPointSet& set) {
    // One offset for all points of a frame keeps the shape of the wand's image, as if the camera
    // itself had moved.
    const auto shake = static_cast<float>(20 * rig.Draw());  // a camera that isn't fastened
    for (s2DPoint& point : set.points) point.y += shake;
  });
  // Outside the expectation, because the take has to pass the first step and fail only in Solve.
  WandTakeCalibration calibration(take, CWandCalibrationSettings::kLargeWand);
  EXPECT_THROW(calibration.Solve(), WandCalibrationError);
}

TEST(WandTake, NamesTheCamerasThatSawTheWandsReflection) {
  constexpr int kFrames = 6000;
  WandRig rig = WandRig::Ceiling(8, 6);
  C2DTakeBody take = rig.Record(kFrames);
  for (int frame = 0; frame < kFrames; ++frame) {
    // The mask counts cameras from bit 0: bits 1, 3, 4 and 6 are set, which the message must name
    // as 2, 4, 5 and 7.
    rig.MirrorInFloor(*take.frames[frame], frame, 0b01011010);
  }
  WandTakeCalibration calibration(take, CWandCalibrationSettings::kLargeWand);
  try {
    calibration.Solve();
    ADD_FAILURE() << "it can't be calibrated";
  } catch (const WandCalibrationError& error) {
    EXPECT_THAT(error.what(), testing::HasSubstr("often saw several wands: 2, 4, 5, 7."));
    EXPECT_THAT(error.what(), testing::HasSubstr("Cover what reflects the wand"));
  }
}

TEST(SweepClock, EndsAfterARoundThatBroughtLessThanAThousandthOrWhenItRunsOut) {
  SweepClock clock(2);
  // With two cameras only the sweeps 1, 3 and 5 are judged, so 99.99 passes despite its tiny gain.
  // 99.8 is below 99.9 and goes on; 99.71 isn't below 99.7002 and ends it.
  for (const double cost : {100.0, 99.99, 99.8, 99.79}) {
    EXPECT_TRUE(clock.Tick({WandState::kGlobalFinal, cost})) << cost;
  }
  EXPECT_FALSE(clock.Tick({WandState::kGlobalFinal, 99.71}));

  SweepClock endless(2);
  // The cost is ignored outside the final phase, so only the limit of 3,000 sweeps ends this loop.
  while (endless.Tick({WandState::kGlobalInitial, 0})) {
  }
  EXPECT_DOUBLE_EQ(endless.Now(), 150);
}

}  // namespace
