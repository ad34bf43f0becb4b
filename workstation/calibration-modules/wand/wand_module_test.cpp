/*
 * Drives the module as an operator would, from wanding through solving to applying, resetting or
 * discarding, and compares what the cameras hold before and after. WandAndSolve does the common
 * part with a test clock that ends the solver after a given number of sweeps, so that each test
 * starts from a solver at rest. The clock goes to a new engine only, which is why tests discard
 * the engine before they solve again.
 */
#include "workstation/calibration-modules/wand/wand_module.h"

#include <gtest/gtest.h>

#include "camera-library/devices/testing/eventually.h"
#include "workstation/calibration-modules/testing/rig_document.h"

namespace {

class WandModule : public RigDocumentTest {
 protected:
  using Settings = CWandCalibrationSettings;

  // Changes one integer setting and leaves the others as the module holds them, since SetSettings
  // takes the whole set.
  void Set(int32_t Settings::*field, int value) {
    Settings settings = module_.GetSettings();
    settings.*field = value;
    module_.SetSettings(settings);
  }

  // Afterwards a periodic application is due.
  void WandAndSolve(int sweeps) {
    clock_ = std::make_shared<TestWandClock>(kCameras);
    // Reads clock_ at each call, so the lambda goes by the clock that is current then; with 2 for
    // sweeps it ends the solver once two are counted.
    clock_->ends = [this, sweeps](const WandSweep&) { return clock_->sweeps >= sweeps; };
    module_.StartWanding(clock_);
    Deliver(100);
    module_.Calculate();
    ASSERT_TRUE(Eventually([&] { return !module_.GetEngine()->IsSolverRunning(); }));
    clock_->skipped = 2;
  }

  void CalibrateAndDiscard() {
    WandAndSolve(2);
    ASSERT_TRUE(module_.ApplyResult(0));
    module_.DiscardEngine();
  }

  // Every number of the cameras' calibrations.
  std::vector<uint8_t> GetCalibrationBytes() const {
    // Bytes are compared in place of values, so that even the smallest change of a number shows
    // and no tolerance can hide an incomplete restoration.
    std::vector<uint8_t> bytes;
    // Spans of dynamic extent turn into the same type of byte span whatever the value's size,
    // which the braced list needs to hold them together.
    const auto add = [&](const auto&... values) {
      for (const auto part :
           {std::as_bytes(std::span<const std::decay_t<decltype(values)>>(&values, 1))...}) {
        for (const std::byte byte : part) bytes.push_back(static_cast<uint8_t>(byte));
      }
    };
    for (const auto& c : cameras_.GetAll()) {
      add(c->calibrated, c->calibrated_from_parts, c->calib_result, c->position, c->pose, c->view,
          c->projection, c->lens, c->field_of_view, c->principal_offset_x, c->pixel_aspect,
          c->image_width);
    }
    return bytes;
  }

  // Notes the cameras before the base class takes them over, so that a test can ask afterwards
  // which ones an applied result has counted in.
  void TakeOverCalibration(const std::vector<int32_t>& cameras) override {
    fitting_ = cameras;
    RigDocumentTest::TakeOverCalibration(cameras);
  }

  std::shared_ptr<TestWandClock> clock_;
  std::vector<int32_t> fitting_;  // the cameras that the last applied result has left calibrated
};

TEST_F(WandModule, AStandardWandHasItsOwnLengths) {
  module_.SetSettings(
      {.wandType = Settings::kMediumWand, .wandLength = 1, .wandCenterOffset = 0.3});
  EXPECT_EQ(module_.GetSettings().wandLength, 0.4);
  EXPECT_EQ(module_.GetSettings().wandCenterOffset, 0.14);
  // The two offsets add up to the length of 1, so they describe the same spacing from either end;
  // neither may be turned into the other.
  for (const double offset : {0.3, 0.7}) {
    module_.SetSettings(
        {.wandType = Settings::kCustomWand, .wandLength = 1, .wandCenterOffset = offset});
    EXPECT_EQ(module_.GetSettings().wandLength, 1);
    EXPECT_EQ(module_.GetSettings().wandCenterOffset, offset) << "it stays as it was typed";
  }
}

TEST_F(WandModule, TakesTheCamerasFramesOnlyWhileWanding) {
  live_.devices[2]->only_synchronises = true;
  Deliver(3);
  module_.StartWanding();
  // Of the 3, 4 and 5 groups delivered only the 4 in the middle fall into the wanding, as the
  // second StartWanding pauses it.
  Deliver(4);
  module_.StartWanding();
  EXPECT_FALSE(module_.IsWanding());
  Deliver(5);
  EXPECT_EQ(module_.SampleCount(WandRig::kFirstSerial), 4);
  EXPECT_EQ(module_.SampleCount(WandRig::kFirstSerial + 2), 0);
  for (const Vistrel::Frame* frame : live_.NextFrames()) EXPECT_EQ(frame->RefCount(), 1);
}

TEST_F(WandModule, WhatTheSolverGaveIsTakenBackUnlessItWasApplied) {
  for (const bool was_calibrated : {false, true}) {
    if (was_calibrated) CalibrateAndDiscard();
    const auto before = GetCalibrationBytes();
    // All three ways of leaving must restore the same bytes, first for cameras without a
    // calibration and then for cameras that had one.
    for (const auto leave : {&cModuleCorvCalibration::Reset, &cModuleCorvCalibration::DiscardEngine,
                             &cModuleCorvCalibration::Pause}) {
      WandAndSolve(2);
      module_.Update();
      EXPECT_NE(GetCalibrationBytes(), before);
      clock_->skipped = 4;
      // A further Update must not take the provisional values of the first for what the cameras
      // had before.
      module_.Update();
      // Provisional values leave the document's own state alone: it counts as calibrated only in
      // the second round, where a result was applied beforehand.
      EXPECT_EQ(DocIsCalibrated(), was_calibrated);
      (module_.*leave)();
      EXPECT_EQ(GetCalibrationBytes(), before);
      // Pause leaves the engine in place, and the next WandAndSolve needs a new one to take its
      // clock.
      module_.DiscardEngine();
    }
  }
}

TEST_F(WandModule, AnAppliedResultStaysInEitherMode) {
  for (const int mode : {Settings::kApplyButton, Settings::kContinuous}) {
    Set(&Settings::applyResult, mode);
    // Clears what the round before has left, so that the check after Reset can only be met by this
    // round's ApplyResult.
    DocSetCalibrationLoaded(false);
    const auto before = GetCalibrationBytes();
    WandAndSolve(2);
    module_.Update();
    // With the apply button, Update leaves the cameras untouched until ApplyResult; in continuous
    // mode it hands them the progress.
    EXPECT_EQ(GetCalibrationBytes() != before, mode == Settings::kContinuous);

    const auto result = module_.StopForResult();
    ASSERT_TRUE(result);
    // Residuals are in metres, so this asks for more than 5 mm.
    EXPECT_GT(result->wandingQuality.suggestedResidual, 0.005);
    ASSERT_TRUE(module_.ApplyResult(0));
    module_.GetEngine()->Complete();
    EXPECT_FALSE(module_.StopForResult());
    module_.Reset();
    EXPECT_TRUE(DocIsCalibrated());
    EXPECT_EQ(cameras_.GetAt(2)->position.x, result->cameras[2].GetParts().position[0]);
    // What a file keeps of it says so, too.
    CCameraBase reloaded;
    reloaded.ApplyCalibResult(cameras_.GetAt(2)->calib_result);
    for (const CCameraBase* const camera : {cameras_.GetAt(2).get(), &reloaded}) {
      EXPECT_GT(camera->mean_error, 0);
      EXPECT_EQ(camera->mean_error, result->cameras[2].meanReprojectionError);
      EXPECT_EQ(camera->error_deviation, result->cameras[2].reprojectionDeviation);
    }
  }
}

TEST_F(WandModule, HasNoResultWhileWanding) {
  module_.StartWanding();
  Deliver(50);
  EXPECT_FALSE(module_.StopForResult());
  EXPECT_FALSE(module_.ApplyResult(0));
  // Asking for a result too early must not pause the wanding.
  EXPECT_TRUE(module_.IsWanding());
  EXPECT_FALSE(DocIsCalibrated());
}

TEST_F(WandModule, VisualizesAndRefinesTheCamerasOwnCalibration) {
  CalibrateAndDiscard();
  const CCameraBase own = *cameras_.GetAt(1);
  Set(&Settings::calibrationType, Settings::kVisualizeOnly);
  // The limit of 1000 sweeps is never reached: visualizing completes without a single sweep, so
  // the cameras' own positions come out unchanged.
  WandAndSolve(1000);
  const CWandDisplayStore seen = module_.GetEngine()->GetDisplay();
  EXPECT_EQ(seen.state, WandState::kComplete);
  EXPECT_EQ(clock_->sweeps, 0);
  EXPECT_EQ(seen.cameras[1].GetParts().position[2], own.position.z);
  module_.DiscardEngine();

  Set(&Settings::calibrationType, Settings::kRefine);
  WandAndSolve(30);
  const CWandDisplayStore refined = module_.GetEngine()->GetDisplay();
  EXPECT_EQ(refined.state, WandState::kGlobalInitial);
  EXPECT_LT(refined.meanError, seen.meanError / 2);

  // Gives the cameras the refined values provisionally, so that the change to a full calibration
  // has something to take back.
  module_.Update();
  Set(&Settings::calibrationType, Settings::kFull);
  EXPECT_EQ(module_.GetEngine()->GetState(), WandState::kInitialPosition) << "it begins anew";
  EXPECT_EQ(cameras_.GetAt(1)->position.z, own.position.z);

  // Also when the refined one was applied.
  module_.DiscardEngine();
  Set(&Settings::calibrationType, Settings::kRefine);
  WandAndSolve(30);
  ASSERT_TRUE(module_.ApplyResult(0));
  module_.GetEngine()->Complete();
  Set(&Settings::calibrationType, Settings::kFull);
  EXPECT_FALSE(module_.IsResultApplied());
}

TEST_F(WandModule, LeavesTheirCalibrationToCamerasThatStillFitTheOthers) {
  constexpr int32_t kLeftOut = 99;
  const auto apply = [&](Settings::CalibrationType type) {
    module_.DiscardEngine();
    Set(&Settings::calibrationType, type);
    WandAndSolve(30);
    // Emptied before applying, so that cameras noted by an earlier result can't count for this
    // one.
    fitting_.clear();
    EXPECT_TRUE(module_.ApplyResult(0));
    return std::ranges::count(fitting_, kLeftOut) > 0;
  };
  cameras_.Add(std::make_shared<CCameraBase>(kLeftOut));
  EXPECT_FALSE(apply(Settings::kFull));
  EXPECT_TRUE(apply(Settings::kRefine));
  EXPECT_EQ(fitting_.size(), kCameras + 1);
  // The two cameras are moved by different amounts, 0.1 and 0.2, so they agree neither with the
  // rest nor with each other.
  for (const int pushed : {0, 1})
    cameras_.GetAt(pushed)->ApplyGroundPlane({}, 1, 0.1F * (pushed + 1));
  EXPECT_FALSE(apply(Settings::kRefine)) << "nobody knows where the world was";
}

TEST_F(WandModule, KeepsTheOriginThatTheGroundPlaneHasSet) {
  WandAndSolve(70);
  ASSERT_TRUE(module_.ApplyResult(0));
  for (const auto& camera : cameras_.GetAll()) camera->ApplyGroundPlane({}, 1, 1.5F);
  const LockedWandEngine engine = module_.GetEngine();
  // The engine has to know the cameras' new places before the origin is locked, or it would hold
  // on to the one from before the ground plane.
  engine->ReloadCameraCalibrations();
  engine->LockOrigin();
  // The former end at 70 sweeps is already reached and would stop the solver at once.
  clock_->ends = [&](const WandSweep&) { return clock_->sweeps >= 105; };  // past a recentring
  RunWandSolver(*engine);
  EXPECT_NEAR(engine->GetDisplay().cameras[0].model.pose.position.Y(),
              cameras_.GetAt(0)->position.y, 0.2);
}

}  // namespace
