/*
 * Checks the host services against a document with a rig of cameras: calibrations written and read
 * back, decoded synchronisation words, and the messages that a wanding sends. The fixture supplies
 * the devices, the document's cameras, the input periods and the list of sent messages. A
 * calibration test has to mark the document as calibrated before reading can succeed. The last
 * test needs no rig and puts a host of its own in place for a moment.
 */
#include "workstation/calibration-modules/modules/module_interface.h"

#include <gtest/gtest.h>

#include "workstation/calibration-modules/modules/module_factory.h"
#include "workstation/calibration-modules/testing/rig_document.h"
#include "workstation/data/testing/cameras_for_tests.h"

namespace {

using ModuleHostServices = RigDocumentTest;

TEST_F(ModuleHostServices, ACalibrationComesBackAsItWasGiven) {
  cModuleInterface& host = GetModuleHost();
  Vistrel::Camera* const device = live_.devices[1].get();
  // These values have exact binary forms, so they survive the conversions between float and double
  // and can be compared with equality.
  const Core::DistortionModel lens{true, 410, 420, 770, 780, 0.125, -0.25, 0.5, 0.0625, -0.03125};
  // It looks along x: left is z, up is y, backward is -x.
  const std::array<float, 9> orientation{0, 0, -1, 0, 1, 0, 1, 0, 0};
  EXPECT_FALSE(host.SetCameraCalibration(nullptr, lens, {}, orientation, 0));
  ASSERT_TRUE(host.SetCameraCalibration(device, lens, {1, 2, 3}, orientation, 0));
  EXPECT_EQ(cameras_.GetAt(1)->image_width, 832);
  EXPECT_EQ(cameras_.GetAt(1)->pose.m[2][0], 1);

  Core::DistortionModel back;
  std::array<double, 3> position;
  std::array<double, 9> turned;
  // The camera has its calibration by now, but the document isn't marked as calibrated yet.
  EXPECT_FALSE(host.GetCameraCalibration(device, back, position, turned));
  DocSetCalibrationLoaded(true);
  // Device 0 was given no calibration, so the mark on the document isn't enough.
  EXPECT_FALSE(host.GetCameraCalibration(live_.devices[0].get(), back, position, turned));
  ASSERT_TRUE(host.GetCameraCalibration(device, back, position, turned));
  EXPECT_EQ(position, (std::array<double, 3>{1, 2, 3}));
  EXPECT_TRUE(std::ranges::equal(turned, orientation));
  EXPECT_EQ(
      std::tie(back.cx, back.cy, back.fx, back.fy, back.k1, back.k2, back.k3, back.p1, back.p2),
      std::tie(lens.cx, lens.cy, lens.fx, lens.fy, lens.k1, lens.k2, lens.k3, lens.p1, lens.p2));
}

TEST_F(ModuleHostServices, ACalibrationWithOneMarkerHasItsLensTheOtherWayRound) {
  const SyntheticCamera truth({0, 0, 0}, {0, 0, 1}, {.k1 = -0.12});
  cameras_.GetAt(0)->ApplyCalibResult(truth.Result());
  DocSetCalibrationLoaded(true);
  Core::DistortionModel lens{.enabled = true};
  std::array<double, 3> position;
  std::array<double, 9> orientation;
  ASSERT_TRUE(
      GetModuleHost().GetCameraCalibration(live_.devices[0].get(), lens, position, orientation));
  // Undistorting the seen pixel must give the pinhole position, with centre 416 and focal length
  // 700: for right = 0.4, x = 416 + 280 = 696 and y = 416 - 140 = 276, as y runs down the image.
  for (const float right : {-0.5F, -0.2F, 0.1F, 0.4F}) {
    const Pixel seen = truth.Project({right, right / 2, 1});
    auto x = static_cast<float>(seen.x), y = static_cast<float>(seen.y);
    Core::Undistort2DPoint(lens, x, y);
    EXPECT_NEAR(x, 416 + 700 * right, 0.2);
    EXPECT_NEAR(y, 416 - 350 * right, 0.2);
  }
}

TEST_F(ModuleHostServices, DecodesTheSynchronisationInputs) {
  SyncInputStatus status;
  EXPECT_FALSE(GetModuleHost().GetSyncInputStatus(status));
  periods_ = {1000000, 0, 1U << 30, 1U << 31 | 500000, 0, 0};
  ASSERT_TRUE(GetModuleHost().GetSyncInputStatus(status));
  EXPECT_EQ(status.rates, (std::array<float, 6>{100, 0, 0, 200, 0, 0}));
  EXPECT_EQ(status.noSignal, (std::array{false, false, true, false, false, false}));
  EXPECT_EQ(status.outOfRange, (std::array{false, false, false, true, false, false}));
  EXPECT_TRUE(status.camerasStopped);
}

TEST_F(ModuleHostServices, TellsTheMainWindowOfEachStepOfAWanding) {
  module_.StartWanding();
  EXPECT_EQ(WandOverlayMode, WandOverlay::kThreeMarkers);
  module_.Calculate();
  GetModuleHost().SetReconstructionResidual(0.01F);
  GetModuleHost().SetReconstructionResidual(0.0005F);
  module_.Reset();
  // 3199 starts and ends the recording, 3198 stops the cameras, 3201 carries the residual and 3202
  // says that the wanding is done.
  EXPECT_EQ(sent_,
            (decltype(sent_){{3199, 1}, {3198, 0}, {3201, 10}, {3201, 0}, {3202, 0}, {3199, 0}}));
}

TEST(ModuleFactory, OffersTheWandModuleUnlessTheHostHasACameraBar) {
  const cModuleSource& source = *cModuleFactory::X().GetSources().back();
  EXPECT_STREQ(source.Create()->Name(), "3-Marker Calibration");
  struct : cModuleInterface {
    int HasOption(const char* name) override { return std::string_view(name) == "OptionTBar"; }
  } host;
  SetModuleHost(&host);
  EXPECT_EQ(source.Create(), nullptr);
  // The local host ends with this scope, so the pointer to it must go first.
  SetModuleHost(nullptr);
}

}  // namespace
