// Settings of the library, as they come back in the frames of the devices.

#include "tests/usb/testing/usb_bench.h"
#include "tools/simulated-cameras/frame_clock.h"

namespace {

using UsbSettings = UsbBench;

// The third device has three imagers, each held by its own serial, so the loop meets both separate
// devices and imagers of one device. All of them run before the first mask is set.
TEST_F(UsbSettings, AMaskReachesItsImagerAndNoOther) {
  Play(SceneOfSpots({BenchCamera(1, 7), BenchCamera(2, 21), BenchCamera(3, 16),
                     BenchCamera(3, 16, 1), BenchCamera(3, 16, 2)}));
  std::vector<std::unique_ptr<HeldCamera>> cameras;
  for (const sim::SceneCamera& entry : scene_.cameras) {
    cameras.push_back(std::make_unique<HeldCamera>(entry.serial));
    (*cameras.back())->Start();
  }
  for (std::size_t i = 0; i < cameras.size(); ++i) {
    HeldCamera& camera = *cameras[i];
    SCOPED_TRACE(camera->Name());
    std::vector<sim::Sighting> spots = TrueSpots(scene_, scene_.cameras[i]);
    // Masks set in earlier rounds are still on here, so one that had leaked to this imager would
    // leave a centroid short.
    EXPECT_TRUE(ShowsSpots(camera.Next(eVideoMode::kSegment), spots, 0.5));
    const int x = std::lround(spots.back().centre.x), y = std::lround(spots.back().centre.y);
    // By the segments, since the library itself drops the centroids under a mask.
    const auto is_sent = [&](const SeenFrame& frame) {
      // The row through the last spot's centre crosses no other spot, so a segment that starts in
      // it belongs to that spot.
      return std::ranges::count(frame.segment_starts, y, &sim::ImagePoint::y) > 0;
    };
    const auto is_hidden = [&](const SeenFrame& frame) {
      return !is_sent(frame) && frame.centroids.size() == spots.size() - 1;
    };
    camera->AddBlockingRectangle(x - 2, y - 2, x + 2, y + 2);
    camera->UpdateBlockingMask();
    EXPECT_TRUE(camera.Watch(is_hidden));
    camera->SetEnableBlockingMask(false);
    EXPECT_TRUE(camera.Watch(is_sent));
    // The rectangle isn't added again, so it has to outlast being switched off.
    camera->SetEnableBlockingMask(true);
    EXPECT_TRUE(camera.Watch(is_hidden));
  }
}

TEST_F(UsbSettings, SlowerCamerasSkipTheIdsThatTheLibraryDoesNotExpect) {
  Play(SceneOfSpots({BenchCamera(1, 12)}));
  HeldCamera camera(1);
  camera->Start();
  // The step is 100 / rate, times decimation + 1: for 50 and 3 that is 2 * 4 = 8, and the rate
  // expected below is then 100 / 8 = 12 in whole numbers.
  const struct {
    int rate, decimation, step;
  } cases[] = {{100, 0, 1}, {50, 0, 2}, {25, 0, 4}, {50, 3, 8}, {100, 1, 2}};
  for (const auto& [rate, decimation, step] : cases) {
    camera->SetFrameRate(rate);
    camera->SetFrameDecimation(decimation);
    // Frames still sent at the former setting break the run, so no pause is needed after the
    // change.
    const std::vector<SeenFrame> frames = camera.Unbroken(4, step);
    ASSERT_FALSE(frames.empty()) << "step " << step;
    EXPECT_EQ(camera->ActualFrameRate(), 100 / step);
    // With a step of 4, the IDs 1, 2 and 3 after the last one must be refused and the 4th
    // expected.
    for (int i = 1; i <= step; ++i)
      EXPECT_EQ(camera->ExpectFrameID(frames.back().id + i), i == step);
  }
}

TEST_F(UsbSettings, AnOspreyCountsAtTheRateThatItIsGiven) {
  Play(SceneOfSpots({BenchCamera(1, 21)}));
  HeldCamera camera(1);
  camera->SetFrameRate(45);
  const auto count = [] { return sim::FrameAt(std::chrono::steady_clock::now(), 45); };
  const std::uint64_t before = count();
  camera->Start();
  const std::vector<SeenFrame> frames = camera.Unbroken(3);
  ASSERT_FALSE(frames.empty());
  // Both counts come from one clock, read before the start and after the last frame, so the ID
  // must lie between them. The subtraction is unsigned: an ID behind `before` wraps round instead
  // of turning negative.
  EXPECT_LE((frames.back().id - before) % sim::kFrameNumbers, count() - before);
}

TEST_F(UsbSettings, AWindowKeepsThePlacesOfItsSpotsAndHidesTheOthers) {
  Play(SceneOfSpots({BenchCamera(1, 12), BenchCamera(2, 21)}));
  for (const sim::SceneCamera& entry : scene_.cameras) {
    HeldCamera camera(entry.serial);
    const sim::Sighting spot = TrueSpots(scene_, entry).back();
    const int x = std::lround(spot.centre.x), y = std::lround(spot.centre.y);
    // The spot is off the window's middle, and its place is compared in the whole image. Places
    // counted from the window's corner would miss by far more than the tolerance.
    camera->SetWindow(x - 50, y - 30, x + 40, y + 20);
    camera->Start();
    EXPECT_TRUE(ShowsSpots(camera.Next(eVideoMode::kSegment), {spot}, 0.5)) << camera->Name();
  }
}

TEST_F(UsbSettings, HalvedGreyscaleHasEveryOtherPixelOfItsWindow) {
  Play(SceneOfSpots({BenchCamera(1, 12)}));
  sim::SpotImage picture(640, 480);
  for (const sim::Sighting& spot : TrueSpots(scene_, scene_.cameras[0])) picture.Draw(spot);
  sim::Bytes halved;
  for (int y = 200; y < 480; y += 2) {
    for (int x = 100; x < 600; x += 2) halved.push_back(picture.pixels()[y * 640 + x]);
  }
  HeldCamera camera(1);
  // The corners are inclusive: 500 by 280 pixels, halved to 250 by 140, which are the 35000 bytes
  // gathered above.
  camera->SetWindow(100, 200, 599, 479);
  camera->SetGrayscaleDecimation(2);
  camera->SetVideoType(eVideoMode::kGrayscale);
  camera->Start();
  EXPECT_TRUE(camera.Next(eVideoMode::kGrayscale).pixels == halved);
}

TEST_F(UsbSettings, AFormatThatTheCameraLacksGivesSegments) {
  Play(SceneOfSpots({BenchCamera(1, 9)}));
  HeldCamera camera(1);
  camera->SetVideoType(eVideoMode::kMJPEG);
  camera->Start();
  EXPECT_TRUE(
      ShowsSpots(camera.Next(eVideoMode::kSegment), TrueSpots(scene_, scene_.cameras[0]), 0.5));
}

}  // namespace
