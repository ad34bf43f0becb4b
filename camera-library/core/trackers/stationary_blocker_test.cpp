/*
 * Plays frames with bright spots at set times and checks when places become blocked and when they
 * are forgotten. Steps of 1/64 second add up without rounding, so the limits can be tested to the
 * very frame.
 */
#include "camera-library/core/trackers/stationary_blocker.h"

#include <gtest/gtest.h>

#include <vector>

namespace Core {
namespace {

struct Spot {
  float x;
  float y;
};

// A camera at 64 frames per second, whose frame times are exact in binary.
class Camera {
 public:
  void RunFrames(int frames, const std::vector<Spot>& spots) {
    for (int i = 0; i < frames; ++i) {
      blocker.BeginFrame(time += 1.0 / 64);
      for (const Spot& spot : spots) blocker.AddPoint(spot.x, spot.y);
      blocker.Process();
    }
  }
  cStationaryBlocker blocker;
  double time = 0;
};

TEST(StationaryBlocker, BlocksASpotAfterTwoSecondsAndForgetsItInTheDark) {
  Camera camera;
  // An empty frame uses up the first time step of 2 seconds, which would otherwise count for the
  // spot.
  camera.RunFrames(1, {});
  const Spot spot{100, 100};
  // 128 frames make exactly 2 seconds, and the level has to be above that.
  camera.RunFrames(128, {spot});
  EXPECT_FALSE(camera.blocker.IsBlocked(100, 100));
  camera.RunFrames(1, {spot});
  EXPECT_TRUE(camera.blocker.IsBlocked(100, 100));
  EXPECT_TRUE(camera.blocker.IsBlocked(109, 91));
  EXPECT_FALSE(camera.blocker.IsBlocked(110, 100));

  camera.RunFrames(1000, {spot});  // the evidence ends at 4 seconds
  // Leaves 4 - 127/64 seconds, just above 2; the next dark frame reaches 2 and ends the blocking.
  camera.RunFrames(127, {});
  EXPECT_TRUE(camera.blocker.IsBlocked(100, 100));
  camera.RunFrames(1, {});
  EXPECT_FALSE(camera.blocker.IsBlocked(100, 100));
  // Down to exactly 0, where the block is still kept.
  camera.RunFrames(128, {});
  EXPECT_EQ(camera.blocker.GetBlockCount(), 1);
  camera.RunFrames(1, {});
  EXPECT_EQ(camera.blocker.GetBlockCount(), 0);
}

TEST(StationaryBlocker, SpotsOfTheFirstFrameAreBlockedInTheSecond) {
  Camera camera;
  camera.RunFrames(1, {{100, 100}});
  EXPECT_FALSE(camera.blocker.IsBlocked(100, 100));
  camera.RunFrames(1, {{100, 100}});
  EXPECT_TRUE(camera.blocker.IsBlocked(100, 100));
}

TEST(StationaryBlocker, GapsCountOneSecondAndStepsBackNothing) {
  Camera camera;
  camera.RunFrames(1, {});
  camera.time += 3600;
  camera.RunFrames(1, {{100, 100}});
  EXPECT_EQ(camera.blocker.GetBlock(0)->level, 1);
  // The time step becomes 0, so even a hit adds nothing.
  camera.time -= 3600;
  camera.RunFrames(1, {{100, 100}});
  EXPECT_EQ(camera.blocker.GetBlock(0)->level, 1);
}

TEST(StationaryBlocker, WatchesTwentySpots) {
  std::vector<Spot> spots;
  // Spots 50 pixels apart don't share a block. The 21st, at 1000, finds the list full.
  for (int i = 0; i < 21; ++i) spots.push_back({i * 50.0f, 0});
  Camera camera;
  camera.RunFrames(2, spots);
  EXPECT_EQ(camera.blocker.GetBlockCount(), 20);
  EXPECT_FALSE(camera.blocker.IsBlocked(1000, 0));
  EXPECT_NE(camera.blocker.GetBlock(19), nullptr);
  EXPECT_EQ(camera.blocker.GetBlock(20), nullptr);
  EXPECT_EQ(camera.blocker.GetBlock(-1), nullptr);
  // All but two go dark for good, which leaves no gaps.
  camera.RunFrames(400, {spots[3], spots[19]});
  // The dark spots began with 2 + 1/64 seconds and go in the 130th of the 400 frames; the two lit
  // ones must survive the removals around them.
  ASSERT_EQ(camera.blocker.GetBlockCount(), 2);
  EXPECT_TRUE(camera.blocker.IsBlocked(150, 0));
  EXPECT_TRUE(camera.blocker.IsBlocked(950, 0));
}

}  // namespace
}  // namespace Core
