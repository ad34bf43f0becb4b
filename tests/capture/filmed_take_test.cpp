/*
 * Films a simulated scene with marker cameras and a video camera at once, records a take and
 * checks that both show the same moment on playback. Each picture and each marker frame carries
 * the number of the scene's frame it shows, and the comparison rests on these numbers instead of
 * on time stamps. The fixture starts the scene first, then the camera manager, and the tests must
 * keep calling WatchCapture while they wait.
 */
#include <cstdlib>
#include <thread>

#include "camera-library/core/toolkit/precision_time_base.h"
#include "camera-library/devices/startup_settings.h"
#include "tests/capture/testing/capture_bench.h"
#include "tests/video/testing/running_scene.h"
#include "tools/simulated-video/testing/simulated_video.h"
#include "workstation/cameras/capture_watch.h"
#include "workstation/data/takes-2d/point_set.h"
#include "workstation/reference-video/av_file.h"
#include "workstation/reference-video/unseen_window.h"

namespace {

// Takes before marker cameras and a video camera that film the same scene.
class FilmedTake : public CaptureBench {
 protected:
  // The members are destroyed after this body, so the document and the cameras go while the
  // simulated scene and the window still exist.
  ~FilmedTake() override {
    CloseDocument();
    Vistrel::CameraManager::DestroyInstance();
  }

  void BeginFilming(const std::string& scene) {
    scene_ = ShippedScene(scene);
    running_.emplace(scene_);
    // The adapter and the switch for Ethernet devices are set before the manager is first used
    // here.
    setenv("VISTREL_NETWORK_ADAPTERS", "127.13.0.1/24", 1);
    cVistrelStartupSettings::X().EnableEthernetDevices(true);
    Vistrel::CameraManager::X();
    ConnectSceneCameras();
    ASSERT_TRUE(DocSelectSceneAVCamera(DocAddSceneAVCamera("Lumora Camera2001", 2001)));
    StartStopAllCameras(true);
    Watch(0.5);
  }

  bool ShowSceneVideo(CAVSource& source) override {
    return source.Initialize(&window_) && source.InstallCallbacks(true) &&
           source.Open(source.GetName(), source.GetID());
  }
  void CloseSceneVideo(CAVSource& source) override { source.Uninitialize(); }

  // As the window does it, which looks after the capture all the while.
  static void Watch(double seconds) {
    for (const cPrecisionTimeBase clock; clock.Elapsed() < seconds;) {
      WatchCapture();
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
  }

 private:
  // Declared first, so that it exists before the running scene and outlasts it.
  const SimulatedVideo machine_;
  std::optional<RunningScene> running_;
  UnseenWindow window_;
};

// Both tell the number of the scene's frame that they show.
int NumberOf(const C2DPointSetArray& frame) {
  // The first slot with points speaks for the whole frame; -1 means that no camera has any.
  constexpr int kCameras = 8;
  for (int slot = 0; slot < kCameras; ++slot) {
    if (const CS2DPointSet* const seen = frame.GetAt(slot)) return seen->frame_id;
  }
  return -1;
}
int NumberOf(const CAVSource& video) {
  const std::lock_guard guard(video.GetLock());
  const auto [width, height] = video.GetFrameSize();
  constexpr int kBytes = 3;  // of a pixel
  // Reads the last row but one. In a picture of 640 by 480 it begins at byte 3 * 478 * 640 =
  // 917,760.
  return ReadBars(&video.GetFrameBuffer()[size_t{kBytes} * (height - 2) * width], width, kBytes);
}

// Throughout the take, but for the moment in which a single picture comes.
void ExpectMarkersAndPictureOfTheSameMoment(float least_length) {
  constexpr int kPicture = 4;  // frames of the marker cameras
  ASSERT_TRUE(SetAppMode(AppMode::kEdit));
  const std::shared_ptr<CAVFile> video = DocGetCurrentSceneAVFile();
  ASSERT_NE(video, nullptr);
  int sum = 0, count = 0;
  for (float time = 0.3F; time < least_length - 0.3F; time += 0.17F) {
    DocSetPlaybackTime(time);
    // The cast keeps the difference right when one number has wrapped at 16 bits and the other
    // hasn't: 3 - 65,538 = -65,535 becomes 1.
    const auto ahead = static_cast<int16_t>(NumberOf(*video) - NumberOf(*DocGet2DCurrentFrame()));
    EXPECT_LE(std::abs(ahead), 8 * kPicture) << time;  // a busy machine loses pictures
    sum += ahead;
    ++count;
  }
  // Single pictures may be off by 32 frames, but the mean by no more than 4, which catches a
  // constant shift. A length of 3 gives 15 samples, so the sum may reach 60.
  EXPECT_LE(std::abs(sum), kPicture * count);
}

TEST_F(FilmedTake, ShowsMarkersAndPictureOfTheSameMoment) {
  constexpr float kLength = 4;  // seconds
  BeginFilming("video");
  ASSERT_TRUE(SetRecordingState(true));
  Watch(kLength);
  StartStopAllCameras(false);
  ExpectMarkersAndPictureOfTheSameMoment(kLength);
}

TEST_F(FilmedTake, HasItsVideoFromTheMomentInWhichADeviceBeginsIt) {
  constexpr float kLength = 3;  // seconds
  constexpr int kRecordInput = 11;
  BeginFilming("sync");
  Vistrel::CameraManager::X().ApplySyncSettings(
      {.mode = eSyncMode::kCustom, .recordTriggerSource = kRecordInput});
  Watch(0.5);
  ASSERT_TRUE(SetRecordingState(true));
  // Nothing of this wait may get into the take: if only the video or only the markers began here,
  // they would be about two seconds apart.
  Watch(2);
  EXPECT_EQ(sim::SendOrder("record 2001 on", sim::kUsualBroadcastAddress), "");
  Watch(kLength);
  StartStopAllCameras(false);
  ExpectMarkersAndPictureOfTheSameMoment(kLength);
}

}  // namespace
