/*
 * Runs the module and its engine from several threads at once: frames are delivered beside the
 * test's own thread, and the solver works on its own after it is started. A held LockedWandEngine
 * plays the busy user of the engine, and Eventually polls for what the solver reaches in its own
 * time. The last test sets delivery, solving, changes of settings and resets against each other.
 */
#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "camera-library/devices/testing/eventually.h"
#include "workstation/calibration-modules/testing/rig_document.h"

namespace {

using namespace std::chrono_literals;
using WandModuleThreads = RigDocumentTest;

TEST_F(WandModuleThreads, ABusyEngineDropsGroupsInPlaceOfWaiting) {
  module_.StartWanding();
  const LockedWandEngine engine = module_.GetEngine();
  // The join returns only if delivery gives up on the locked engine; if it waited, the test would
  // hang here.
  std::thread([&] { Deliver(5); }).join();
  EXPECT_EQ(engine->GetSampleCount(WandRig::kFirstSerial), 0);
}

TEST_F(WandModuleThreads, TheSolverSurvivesBeingStartedAndStoppedAtOnce) {
  module_.StartWanding();
  Deliver(100);
  const LockedWandEngine engine = module_.GetEngine();
  const auto start_and_stop = [&] {
    for (int i = 0; i < 100; ++i) {
      engine->StartSolver();
      engine->StopSolver();
      ASSERT_FALSE(engine->IsSolverRunning());
    }
  };
  start_and_stop();
  engine->StartSolver();
  ASSERT_TRUE(Eventually([&] { return engine->GetDisplay().state >= WandState::kGlobalInitial; }));
  start_and_stop();
  engine->StartSolver();
  EXPECT_TRUE(Eventually([&] { return engine->GetDisplay().meanError < 0.5; }));
}

TEST_F(WandModuleThreads, ResetsWhileGroupsArriveAndWhileItSolves) {
  // Its destructor requests the stop and joins, so the thread also ends when an assertion leaves
  // the test early.
  const std::jthread frames([&](const std::stop_token& stop) {
    while (!stop.stop_requested()) {
      Deliver(1);
      std::this_thread::yield();
    }
  });
  // Rounds 0 and 3 reset while wanding, 1 and 4 right after the solver was started, 2 and 5 once
  // it has done more than 75 sweeps.
  for (int round = 0; round < 6; ++round) {
    const auto clock = std::make_shared<TestWandClock>(kCameras);
    module_.StartWanding(clock);
    ASSERT_TRUE(Eventually([&] { return module_.SampleCount(WandRig::kFirstSerial) > 60; }));
    if (round % 3 > 0) module_.Calculate();
    if (round % 3 == 2) {
      // With an adjustment before each sweep, which takes a busy machine long.
      while (clock->sweeps <= 75) {
        ASSERT_TRUE(module_.GetEngine()->IsSolverRunning()) << module_.GetEngine()->ErrorText();
        CWandCalibrationSettings settings = module_.GetSettings();
        settings.restartRequest = settings.refreshRequest = true;
        module_.SetSettings(settings);
        module_.Update();
        EXPECT_EQ(module_.GetRecentSamples(WandRig::kFirstSerial, 10).size(), 10U);
        std::this_thread::sleep_for(1ms);
      }
    }
    module_.Reset();
    EXPECT_FALSE(module_.GetEngine());
    EXPECT_FALSE(cameras_.GetAt(0)->calibrated);
  }
}

}  // namespace
