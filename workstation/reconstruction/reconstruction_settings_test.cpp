/*
 * Checks the settings through the same process-wide functions the program uses: clamping to
 * ranges, the synchronisation the cameras report, and the way into a calibration record and back.
 * Since the state outlives a test, the fixture resets it after each one.
 */
#include "workstation/reconstruction/reconstruction_settings.h"

#include <gtest/gtest.h>

#include "workstation/calibration-engine/files/calibration_profile.h"
#include "workstation/data/scene/reconstruction_input.h"
#include "workstation/reconstruction/testing/settings_for_tests.h"

namespace {

class ReconstructionSettingsTest : public testing::Test {
 private:
  // Each test gets its own fixture object, so this guard's destructor puts the defaults back even
  // when an expectation has failed.
  SettingsGuard guard_;
};

TEST_F(ReconstructionSettingsTest, StayWithinTheirRanges) {
  ReconstructionSettings settings;
  settings.residual = 0;
  settings.minimum_ray_count = 1;
  settings.minimum_angle = 181;
  settings.maximum_ray_length = 1001;
  settings.synchronisation_difference = 40;
  SetReconstructionSettings(settings);
  settings = GetReconstructionSettings();
  EXPECT_EQ(settings.residual, 1);
  EXPECT_EQ(settings.minimum_ray_count, 2);
  EXPECT_EQ(settings.minimum_angle, 180);
  EXPECT_EQ(settings.maximum_ray_length, 1000);
  EXPECT_EQ(SynchronisationWindow, 40);
}

TEST_F(ReconstructionSettingsTest, TheCamerasChooseTheSynchronisationWhileItIsAutomatic) {
  // As a state, false is 0, which has to mean kTime.
  SetSynchronisationState(false);
  EXPECT_EQ(GetReconstructionSettings().synchronisation, Synchronisation::kTime);
  ReconstructionSettings settings;
  settings.automatic_synchronisation = false;
  settings.synchronisation = Synchronisation::kLast;
  SetReconstructionSettings(settings);
  // With the automatic choice off this must have no effect, so kLast, set by hand, remains.
  SetSynchronisationState(true);
  EXPECT_EQ(GetReconstructionSettings().synchronisation, Synchronisation::kLast);
}

TEST_F(ReconstructionSettingsTest, AreKeptWithACalibration) {
  ReconstructionSettings settings;
  settings.residual = 7;
  settings.minimum_ray_count = 4;
  settings.minimum_angle = 12;
  settings.minimum_ray_length = 35;
  settings.maximum_ray_length = 815;
  settings.edge_width = 3;
  // x stays at 0 to 0, so the limits have some axes but not all and must still be stored. 29 and
  // -58 come back exactly only if the conversion rounds.
  const CaptureVolumeLimits limits{.y_upper = 150, .y_lower = -10, .z_upper = 29, .z_lower = -58};
  SetReconstructionSettings(settings);
  SetCaptureVolumeLimits(limits);
  const SettingsRecord record = StoreReconstructionSettings();
  EXPECT_DOUBLE_EQ(record.residual.Get(), 0.007);
  EXPECT_NEAR(record.minimum_angle.Get(), 0.20944, 1e-5);
  EXPECT_DOUBLE_EQ(record.volume_limits[2].Get(), -0.1);  // y, the lower one
  EXPECT_FALSE(record.ray_ranking_on.Get());

  // Back to defaults first, so that the comparisons below can only succeed with values from the
  // record.
  SetReconstructionSettings({});
  SetCaptureVolumeLimits({});
  ApplyReconstructionSettings(record);
  EXPECT_EQ(GetReconstructionSettings(), settings);
  EXPECT_EQ(GetCaptureVolumeLimits(), limits);
  ApplyReconstructionSettings({});  // nothing is set there
  EXPECT_EQ(GetReconstructionSettings(), settings);
  EXPECT_EQ(GetCaptureVolumeLimits(), limits);
}

}  // namespace
