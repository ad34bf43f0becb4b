/*
 * Checks which instants ChooseWandSamples picks from small synthetic takes of three cameras. A
 * Scene says what each camera sees in each frame, MakeTake turns that into a take, and XOf reduces
 * one camera of the result to its x values. Where x grows with the frame number, an expected x
 * names the very frame that must have been chosen.
 */
#include "workstation/calibration-modules/wand_samples.h"

#include <gmock/gmock.h>

#include <functional>
#include <memory>

#include "workstation/data/takes-2d/point_set_take.h"

namespace {

using testing::ElementsAre;

constexpr int kCameras = 3;
constexpr float kUnseen = -1;

// What a camera sees in a frame: the x of each marker, which tells the instants apart.
using Scene = std::function<std::vector<float>(int camera, int frame)>;

// A marker that moves by a pixel from frame to frame.
std::vector<float> MovingMarker(int /*camera*/, int frame) { return {static_cast<float>(frame)}; }

// `delay` is by how many frames the last camera's images come late.
C2DTakeBody MakeTake(int frames, int rate, const Scene& scene, int delay = 0) {
  constexpr float kStartOfRecording = 1000;  // seconds; only the cameras' own times count it
  C2DTakeBody take;
  take.cameras.resize(kCameras, {.width = 832, .height = 600});
  for (int i = 0; i < frames; ++i) {
    auto frame = std::make_shared<C2DPointSetArray>(kCameras);
    frame->SetTimeStamp(static_cast<float>(i) / static_cast<float>(rate));
    for (int camera = 0; camera < kCameras; ++camera) {
      // With a delay of 3, entry i of the last camera holds what happened at i - 3. Its first
      // entries get negative frame numbers, which still yield an ID below: -3 & 0xFF is 253.
      const int taken = camera == kCameras - 1 ? i - delay : i;
      auto set = std::make_unique<CS2DPointSet>();
      for (const float x : scene(camera, taken)) set->points.push_back({.x = x, .y = 7});
      // IDs start over after 255, so a take of more than 256 frames has the same ID at several
      // instants.
      set->frame_id = taken & 0xFF;
      set->time_stamp = kStartOfRecording + frame->GetTimeStamp();
      // A camera that sees nothing leaves its slot in the frame unset instead of holding an empty
      // set.
      if (!set->points.empty()) frame->SetAt(camera, std::move(set));
    }
    take.frames.push_back(std::move(frame));
  }
  return take;
}

std::vector<float> XOf(const WandCamera& camera) {
  std::vector<float> x;
  for (int j = 0; j < camera.GetSampleCount(); ++j) x.push_back(camera.points[2 * j]);
  return x;
}

TEST(WandSamples, AreSpreadOverTheWholeTake) {
  const C2DTakeBody take = MakeTake(2000, 50, MovingMarker);
  for (const int count : {80, 100, 300}) {
    const auto cameras = ChooseWandSamples(take, {.samples = count});
    ASSERT_EQ(cameras.size(), 3U);
    for (const WandCamera& camera : cameras) {
      EXPECT_EQ(camera.width, 832);
      EXPECT_EQ(camera.height, 600);
      ASSERT_EQ(camera.GetSampleCount(), count);
      for (int j = 0; j < count; ++j) {
        // Whole-number division picks the frame: of 300 samples, number 1 is frame 6 and number
        // 299 is frame 1993.
        EXPECT_EQ(camera.points[2 * j], static_cast<float>(j * 2000 / count));
        EXPECT_EQ(camera.points[2 * j + 1], 7);
      }
    }
  }
}

TEST(WandSamples, AreAtLeast20MillisecondsApart) {
  for (const int rate : {50, 100, 120, 250}) {
    // Each take lasts one second, so steps of 20 ms leave about 50 samples at every rate, far
    // below the 500 asked for.
    const auto cameras = ChooseWandSamples(MakeTake(rate, rate, MovingMarker), {.samples = 500});
    EXPECT_NEAR(cameras[0].GetSampleCount(), 50, 1) << rate << " frames per second";
  }
}

TEST(WandSamples, LackCamerasThatDoNotSeeExactlyOneMarker) {
  const auto scene = [](int camera, int frame) -> std::vector<float> {
    const auto x = static_cast<float>(10 * frame);
    if (camera == 1 && frame == 1) return {x, 400};
    if (camera == 0 && frame == 2) return {};
    if (camera != 2 && frame == 3) return {};  // too few cameras
    return {x};
  };
  const auto cameras = ChooseWandSamples(MakeTake(5, 50, scene), {.minimum_cameras = 2});
  // Frame 3 is missing from all three lists because one camera alone saw it. In frames 1 and 2 two
  // cameras saw one marker, so the instant stays and the third camera gets a placeholder.
  EXPECT_THAT(XOf(cameras[0]), ElementsAre(0, 10, kUnseen, 40));
  EXPECT_THAT(XOf(cameras[1]), ElementsAre(0, kUnseen, 20, 40));
  EXPECT_THAT(XOf(cameras[2]), ElementsAre(0, 10, 20, 40));
}

TEST(WandSamples, LeaveARestingMarkerOut) {
  const auto scene = [](int, int frame) -> std::vector<float> {
    return {frame < 3 ? 50 + 0.1F * static_cast<float>(frame) : 60};
  };
  const auto cameras = ChooseWandSamples(MakeTake(9, 50, scene), {.minimum_cameras = 3});
  // Shifts of 0.1 pixels count as rest, so frames 0 to 2 give one sample and frames 3 to 8
  // another.
  EXPECT_THAT(XOf(cameras[0]), ElementsAre(50, 60));
}

TEST(WandSamples, BelongToTheSameFrameID) {
  const C2DTakeBody take = MakeTake(600, 100, MovingMarker, 3);
  const auto matched = ChooseWandSamples(take, {.minimum_cameras = 3});
  EXPECT_EQ(matched[0].GetSampleCount(), 100);
  EXPECT_EQ(matched[2].points, matched[0].points);

  const auto as_recorded =
      ChooseWandSamples(take, {.minimum_cameras = 3, .match_frame_ids = false});
  for (int j = 0; j < 100; ++j) {
    // Paired by position in the take, the last camera shows the marker three frames, and so three
    // pixels, earlier.
    EXPECT_EQ(as_recorded[2].points[2 * j], as_recorded[0].points[2 * j] - 3);
  }
}

TEST(WandSamples, AreNoneWithoutAMarker) {
  for (const C2DTakeBody& take :
       {C2DTakeBody(), MakeTake(0, 50, MovingMarker),
        MakeTake(100, 50, [](int, int) { return std::vector<float>{}; })}) {
    // With a minimum of 0, too few cameras can't be the reason why an instant without a marker is
    // left out.
    const auto cameras = ChooseWandSamples(take, {.minimum_cameras = 0});
    EXPECT_EQ(cameras.size(), take.cameras.size());
    for (const WandCamera& camera : cameras) EXPECT_EQ(camera.GetSampleCount(), 0);
  }
}

}  // namespace
