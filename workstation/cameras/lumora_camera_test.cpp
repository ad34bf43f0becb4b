/*
 * Checks a camera object against the device it is bound to: what is asked for is limited and kept
 * in the settings, and a running device gets it too. Modes are switched back and forth to see
 * which settings return. Values a device takes up at its start are polled with Eventually; later
 * changes are expected at once.
 */
#include "workstation/cameras/lumora_camera.h"

#include "workstation/cameras/testing/capture_for_tests.h"

namespace {

class LumoraCamera : public CaptureTest {
 protected:
  // Declared before device_, because members are initialised in this order and devices_.front()
  // needs a device.
  CLumoraCam& camera_ = AddActiveCamera(1);
  Vistrel::Camera& device_ = devices_.front()->GetCamera();
};

TEST_F(LumoraCamera, ClampsSettingsAndHandsThemOnWhileItRuns) {
  camera_.SetThreshold(300);
  EXPECT_EQ(camera_.GetSettings().threshold, 255);
  EXPECT_NE(device_.Threshold(), 255) << "it doesn't run";
  camera_.Start();
  EXPECT_TRUE(Eventually([&] { return device_.Threshold() == 255; }));

  camera_.SetFrameRate(500);
  EXPECT_EQ(camera_.GetSettings().frame_rate, 250);
  EXPECT_EQ(device_.FrameRate(), 250);
  // At 250 frames per second a frame lasts 4000 µs; less 200 that leaves 3800, however much is
  // asked for.
  camera_.SetExposure(1 << 20);
  EXPECT_EQ(camera_.GetSettings().exposure, 3800) << "1 / 250 s less the readout";
  EXPECT_EQ(device_.Exposure(), 3800);
  camera_.SetIntensity(CLumoraCam::kDefault);
  EXPECT_EQ(device_.Intensity(), 15);
  // The device goes dark, but the setting keeps its 15.
  camera_.SetLEDMode(false, true);
  EXPECT_EQ(device_.Intensity(), 0);
  EXPECT_EQ(camera_.GetSettings().intensity, 15);
}

TEST_F(LumoraCamera, DefaultExposureIsWhatTheDeviceCameUpWith) {
  const int first = device_.Exposure();
  camera_.Start();
  camera_.SetExposure(first + 500);
  // Bound after the exposure has moved by 500, so the default can't simply be what the device has
  // now.
  CLumoraCam later;
  ASSERT_TRUE(later.Bind(device_.UID()));
  later.SetExposure(CLumoraCam::kDefault);
  EXPECT_EQ(later.GetSettings().exposure, first);
}

TEST_F(LumoraCamera, ExposureFollowsTheFrameRateOnlyWhenAsked) {
  camera_.SetFrameRate(50);
  camera_.SetExposure(15000);
  // A frame now lasts 5000 µs, so 15000 no longer fits, yet it stays until FitExposure cuts it to
  // 4800.
  camera_.SetFrameRate(200);
  EXPECT_EQ(camera_.GetSettings().exposure, 15000);
  camera_.FitExposure();
  EXPECT_EQ(camera_.GetSettings().exposure, 4800);
}

TEST_F(LumoraCamera, MarkerSettingsComeBackAfterGreyscaleVideo) {
  camera_.Start();
  camera_.SetVideoType(4);
  camera_.SetExposure(400);
  camera_.SetGrayscaleMode(CLumoraCam::kMJPEG);
  camera_.SetExposure(5000);
  camera_.SetIRFilter(false);
  EXPECT_EQ(device_.VideoType(), eVideoMode::kMJPEG);
  // From one greyscale mode to another: the 5000 of the video must not replace the 400 remembered
  // for markers.
  camera_.SetGrayscaleMode(2);
  EXPECT_EQ(device_.VideoType(), eVideoMode::kGrayscale);

  camera_.SetGrayscaleMode(0);
  EXPECT_EQ(device_.VideoType(), eVideoMode::kPrecision);
  EXPECT_EQ(device_.Exposure(), 400);
  EXPECT_TRUE(camera_.GetSettings().ir_filter);
}

TEST_F(LumoraCamera, KeepsPaceWithTheOthersAfterGreyscaleVideo) {
  camera_.SetExposure(9000);
  camera_.SetGrayscaleMode(CLumoraCam::kMJPEG);
  camera_.SetExposure(500);
  camera_.SetFrameRate(200);
  camera_.SetGrayscaleMode(0);
  EXPECT_EQ(camera_.GetFrameRate(), 200);
  EXPECT_EQ(camera_.GetSettings().exposure, 4800) << "longer ones don't fit";
}

TEST_F(LumoraCamera, IsAsFastAsBeforeWhenItHasShownItsImage) {
  camera_.SetFrameRate(200);
  camera_.Start();
  camera_.SetGrayscaleMode(CLumoraCam::kMJPEG);
  // Compressed video runs at 125 here although 200 was set.
  ASSERT_TRUE(Eventually([&] { return device_.FrameRate() == 125; }));
  camera_.SetGrayscaleMode(0);
  EXPECT_EQ(device_.FrameRate(), 200);
}

TEST_F(LumoraCamera, AnotherObjectForTheDeviceLeavesItAlone) {
  StartStopAllCameras(true);
  ASSERT_TRUE(Eventually([&] { return device_.IsCameraRunning(); }));
  {
    // Its destructor runs at the end of the block and must not stop the device.
    CLumoraCam other;
    ASSERT_TRUE(other.Bind(device_.UID()));
  }
  DeliverFrame([](size_t) { return std::vector<MarkerDevice::Point>{{100, 50}}; });
  EXPECT_TRUE(device_.IsCameraRunning());
}

// Recordings keep the images as the device has compressed them.
TEST_F(LumoraCamera, CompressedImagesStayCompressed) {
  EXPECT_TRUE(camera_.SupportsMJPEG());
  EXPECT_TRUE(device_.LateMJPEGDecompression());
  const DecoderCamera::Model model = camera_.GetDecoderModel();
  EXPECT_EQ(model.revision, 11);
  EXPECT_EQ(model.serial, 1);
  EXPECT_EQ(model.width, 832);
  EXPECT_EQ(model.height, 832);
}

}  // namespace
