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
  FilmedTake() {
    scene_ = ShippedScene("video");
    running_.emplace(scene_);
    setenv("VISTREL_NETWORK_ADAPTERS", "127.13.0.1/24", 1);
    cVistrelStartupSettings::X().EnableEthernetDevices(true);
    Vistrel::CameraManager::X();
    ConnectSceneCameras();
  }
  ~FilmedTake() override {
    CloseDocument();
    Vistrel::CameraManager::DestroyInstance();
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
  const SimulatedVideo machine_;
  std::optional<RunningScene> running_;
  UnseenWindow window_;
};

// Both tell the number of the scene's frame that they show.
int NumberOf(const C2DPointSetArray& frame) {
  for (int slot = 0;; ++slot) {
    if (const CS2DPointSet* const seen = frame.GetAt(slot)) return seen->frame_id;
  }
}
int NumberOf(const CAVSource& video) {
  const std::lock_guard guard(video.GetLock());
  const auto [width, height] = video.GetFrameSize();
  constexpr int kBytes = 3;  // of a pixel
  return ReadBars(&video.GetFrameBuffer()[size_t{kBytes} * (height - 2) * width], width, kBytes);
}

TEST_F(FilmedTake, ShowsMarkersAndPictureOfTheSameMoment) {
  constexpr int kRate = 100, kVideoRate = 25;
  constexpr float kLength = 4;  // seconds
  ASSERT_TRUE(DocSelectSceneAVCamera(DocAddSceneAVCamera("Lumora Camera2001", 2001)));
  StartStopAllCameras(true);
  Watch(0.5);
  ASSERT_TRUE(SetRecordingState(true));
  Watch(kLength);
  StartStopAllCameras(false);

  ASSERT_TRUE(SetAppMode(AppMode::kEdit));
  const std::shared_ptr<CAVFile> video = DocGetCurrentSceneAVFile();
  ASSERT_NE(video, nullptr);
  for (float time = 0.3F; time < kLength - 0.3F; time += 0.17F) {
    DocSetPlaybackTime(time);
    const auto ahead = static_cast<int16_t>(NumberOf(*video) - NumberOf(*DocGet2DCurrentFrame()));
    EXPECT_LE(std::abs(ahead), kRate / kVideoRate + 1) << time;
  }
}

}  // namespace
