/*
 * Checks the pace and the order of a camera's cable, with made-up times instead of waiting.
 */
#include "tools/simulated-cameras/camera_line.h"

#include <gtest/gtest.h>

namespace simulated_cameras {
namespace {

using namespace std::chrono_literals;

int TakeAll(CameraLine& line, TimePoint now) {
  int count = 0;
  while (line.Take(now)) ++count;
  return count;
}

TEST(CameraLine, SpreadsAGreyscalePictureOutOverTimeEvenAfterWakingLate) {
  CameraLine line;
  TimePoint now{1h};
  for (int row = 0; row < 832; ++row) line.Put({}, Bytes(854), now);
  int sent = 0;
  for (int i = 0; i < 200 && sent < 832; ++i) {
    const int burst = TakeAll(line, now);
    // Each datagram takes (854 + 66) * 80 ns = 73.6 µs, so the 14th passes the 1 ms limit and ends
    // the burst. The 50 ms pause must not raise that number.
    EXPECT_LE(burst, 20);
    sent += burst;
    EXPECT_EQ(line.IsBusy(now), sent < 832);
    now += i == 10 ? 50ms : 1ms;
  }
  EXPECT_EQ(sent, 832);
}

TEST(CameraLine, KeepsTheOrderWhenADelayEnds) {
  CameraLine line;
  const TimePoint start{1h};
  line.Put({}, Bytes{1}, start + 50ms);
  // Due earlier, but queued behind the first, so it waits until 50 ms as well.
  line.Put({}, Bytes{2}, start);
  EXPECT_FALSE(line.Take(start + 49ms));
  EXPECT_FALSE(line.IsBusy(start + 49ms)) << "frames go on while earlier ones are delayed";
  EXPECT_EQ(line.Take(start + 50ms)->datagram, Bytes{1});
  EXPECT_EQ(line.Take(start + 50ms)->datagram, Bytes{2});
}

}  // namespace
}  // namespace simulated_cameras
