/*
 * Two threads hand pictures and sound to one camera through its static callbacks, without a
 * device, while the test's own thread changes region and style and reads under the source's lock.
 * The loop ends once 500 pictures have been counted. The threads are declared after the camera, so
 * they are stopped and joined before it goes.
 */
#include <gtest/gtest.h>

#include <thread>

#include "workstation/reference-video/av_source.h"

namespace {

TEST(SceneVideoSourceThreads, PicturesAndSoundArriveWhileOthersReadThem) {
  CAVCamera camera;
  std::jthread pictures([&](const std::stop_token& stop) {
    for (int i = 0; !stop.stop_requested(); ++i) {
      // The width alternates so that a buffer not resized together with the frame size fails the
      // check below.
      const int width = i % 2 == 0 ? 64 : 48, height = 32;
      std::vector<uint8_t> picture(3 * width * height, static_cast<uint8_t>(i));
      CAVSource::OnVideoFrame(i, picture.data(), std::ssize(picture), width, height, &camera);
    }
  });
  std::jthread sound([&](const std::stop_token& stop) {
    std::vector<uint8_t> samples(200, 130);
    while (!stop.stop_requested()) {
      CAVSource::OnAudioFrame(0, samples.data(), std::ssize(samples), 1, 8, 100, 1, &camera);
    }
  });
  uint64_t arrived = 0;
  for (int i = 0; arrived < 500; ++i) {
    camera.SetRegion({i % 70, 5, 20, 20});
    camera.style.display = i % 4;
    camera.style.time_stamp = i % 3;
    camera.style.minimum_contour_size = i % 20;
    const std::lock_guard guard(camera.GetLock());
    const auto [width, height] = camera.GetFrameSize();
    ASSERT_EQ(camera.GetFrameBuffer().size(), size_t{3} * width * height);
    arrived = camera.GetFrameCounter();
    const SceneVideoSource::Sound heard = camera.GetSound();
    ASSERT_TRUE(heard.samples.empty() || heard.samples[heard.write_position] >= 0);
  }
}

}  // namespace
