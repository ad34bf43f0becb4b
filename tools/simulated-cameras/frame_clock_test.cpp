#include "tools/simulated-cameras/frame_clock.h"

#include <gtest/gtest.h>

namespace simulated_cameras {
namespace {

using namespace std::chrono_literals;

// Groups of frames from different instants would be the machine's fault, and look like the host's.
TEST(CameraTime, AThreadThatCannotKeepUpSendsTheFramesOfOneInstantOfAllCameras) {
  constexpr float kRate = 120;
  CameraTime time;
  TimePoint now{1h};
  std::uint64_t last = FrameAt(time.Next(now, kRate), kRate);
  int skips = 0;
  for (int round = 0; round < 1000; ++round) {
    now += round < 500 ? 10ms : 7ms;  // for the frames of all cameras, of which there is one in 8.3
    const std::uint64_t frame = FrameAt(time.Next(now, kRate), kRate);
    EXPECT_LE(frame, FrameAt(now, kRate));
    EXPECT_LE(FrameAt(now, kRate) - frame, 16U);
    skips += frame > last + 1;
    last = frame;
  }
  EXPECT_GT(skips, 0);
  EXPECT_LT(skips, 20);
  EXPECT_EQ(last, FrameAt(now, kRate));
}

}  // namespace
}  // namespace simulated_cameras
